/*
 * Turns the outcome of a push over several repositories into one message with a tone, a title, a
 * line per repository and a shell command. Repositories on GitHub are listed first, then those
 * pushed elsewhere, then the failures with their reasons. The command is built from the GitHub
 * ones alone, and pushTones maps the message's tone to the one a toast takes.
 */
import type { ToastOptions } from "#kit/toast.ts";

export type PushedRepo = { repo: string; branch: string; remote: string; onGithub: boolean };
export type FailedRepo = { repo: string; reason: string };

type PushSummary = {
  tone: "success" | "warning" | "error";
  title: string;
  description: string;
  /** Gets the branch in another copy of the repository. Null when nothing reached GitHub. */
  checkoutCommand: string | null;
};

/** What a push came to, for all repositories at once. */
export function summarizePush(pushed: readonly PushedRepo[], failed: readonly FailedRepo[]): PushSummary {
  const onGithub = pushed.filter((repo) => repo.onGithub);
  const lines = [
    ...onGithub.map(({ repo, branch }) => `${repo} → ${branch}`),
    ...pushed.filter((repo) => !repo.onGithub).map(({ repo, branch, remote }) => `${repo} → ${branch} on ${remote}`),
    ...failed.map(({ repo, reason }) => `${repo}: ${reason}`),
  ];
  const description = lines.join("\n") || "This thread has no committed work to push.";
  if (pushed.length === 0) {
    return failed.length > 0
      ? { tone: "error", title: "Could not push the branch", description, checkoutCommand: null }
      : { tone: "warning", title: "Nothing was pushed", description, checkoutCommand: null };
  }
  // One pushed branch named fix and two failed repositories give “Pushed fix · 2 failed” in a
  // warning tone.
  const what = pushed.length === 1 ? pushed[0]!.branch : `${pushed.length} branches`;
  return {
    tone: failed.length > 0 ? "warning" : "success",
    title: `Pushed ${what}${failed.length > 0 ? ` · ${failed.length} failed` : ""}`,
    description,
    checkoutCommand: checkoutCommand(onGithub),
  };
}

function checkoutCommand(pushed: readonly PushedRepo[]): string | null {
  // The set folds equal commands, so two repositories with the same remote and branch yield a
  // single line. Differing ones are told apart by a # line with the repository's name. An empty
  // list gives null.
  const commands = new Set(pushed.map(({ branch, remote }) => checkout(remote, branch)));
  if (commands.size <= 1) return [...commands][0] ?? null;
  return pushed.flatMap(({ repo, branch, remote }) => [`# ${repo}`, checkout(remote, branch)]).join("\n");
}

/** Git allows names that a shell would run. */
const quoted = (text: string): string => (/^[\w./-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`);

/**
 * The && keeps the switch from running after a failed fetch.
 */
function checkout(remote: string, branch: string): string {
  return `git fetch ${quoted(remote)} ${quoted(branch)} && git switch ${quoted(branch)}`;
}

/** The kind of note that tells it. */
export const pushTones: Record<PushSummary["tone"], ToastOptions["tone"]> = {
  success: "success",
  warning: "attention",
  error: "danger",
};
