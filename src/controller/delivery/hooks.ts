import type { Identity } from "#lib/auth/commit-identity.ts";
import { commitIdentityEnv } from "#lib/auth/commit-identity.ts";
import { records } from "../workspace/git/git-files.ts";
import { gitOk, saysNoRoom } from "../workspace/git/git-runner.ts";
import type { GitWriter } from "./git-writer.ts";
import { takeCommit } from "./hook-limit.ts";
import type { HookFailure } from "./hook-output.ts";
import { COMMIT_AGAIN, classifyHookFailure, couldNotStart, isTooClosed, limitNote, shown } from "./hook-output.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

export type HookedCommit =
  | { status: "committed"; sha: string }
  | { status: "nothing" }
  | ({ status: "hook-failed"; output: string } & HookFailure)
  /** The hooks need more than they get while nobody has looked at the work. */
  | { status: "closed"; message: string };

type Commit = {
  git: GitWriter;
  repoRoot: string;
  checkout: ScratchCheckout;
  /** The commits that this one builds on. */
  parents: readonly string[];
  message: string;
  identity: Identity;
  /** Ends the hooks. */
  signal?: AbortSignal | undefined;
};

/** What git runs whenever it changes something. */
export const ANY_TIME_HOOKS = ["post-index-change", "reference-transaction"];
/** The hooks that `git commit` runs. */
export const COMMIT_HOOKS = ["pre-commit", "prepare-commit-msg", "commit-msg", "post-commit", ...ANY_TIME_HOOKS];

/** Commits what is staged, under the rule of the person's own hooks. */
export async function commitWithHooks(options: Commit): Promise<HookedCommit> {
  const { git, repoRoot, checkout, parents: known, message, identity, signal } = options;
  const env = commitIdentityEnv(identity);
  const commit = (...options: string[]) =>
    git(
      checkout.call(["commit", "--quiet", ...options, "-m", message], { hooks: true, env, ...(signal && { signal }) }),
    );

  let result = await commit();
  if (result.exitCode === 1 && (await stageFormatted(git, checkout))) result = await commit();
  if (isTooClosed(result, checkout))
    return { status: "closed", message: `${limitNote(result, checkout, COMMIT_AGAIN)}\n\n${shown(result)}` };
  const hasStarted = !couldNotStart(result, checkout);
  if (!hasStarted) result = await commit("--no-verify");
  if (result.exitCode === 0) {
    const taken = await takeCommit({ git, repoRoot, checkout, known, identity });
    if (taken.exitCode === 0) return { status: "committed", sha: taken.stdout.trim() };
    return { status: "hook-failed", output: shown(taken), blockedBy: "git", fixable: false };
  }

  // A hook can say that there is nothing to commit, too.
  if ((await git(checkout.call(["diff", "--cached", "--quiet"]))).exitCode === 0) return { status: "nothing" };
  if (saysNoRoom(result)) gitOk(result, "Committing");
  const output = shown(result);
  const likely = COMMIT_HOOKS.find((name) => checkout.hasHook(name));
  const note = limitNote(result, checkout, COMMIT_AGAIN);
  if (note)
    return {
      status: "hook-failed",
      output: `${note}\n\n${output}`,
      blockedBy: classifyHookFailure(output, likely).blockedBy,
      fixable: false,
    };
  // With any other code, git failed by itself: it could not sign the commit, say. It has none when its time was up.
  const isHook = hasStarted && (result.exitCode === 1 || result.exitCode === null);
  return {
    status: "hook-failed",
    output,
    ...(isHook ? classifyHookFailure(output, likely) : { blockedBy: "git", fixable: false }),
    ...(result.exitCode === null && { fixable: false }),
  };
}

/**
 * Stages what a hook changed in the files of the commit that it refused: some format them, and agree when they see them once
 * more. Answers whether there was anything.
 */
async function stageFormatted(git: GitWriter, checkout: ScratchCheckout): Promise<boolean> {
  const list = async (...options: string[]) => {
    const names = await git(
      checkout.call(["diff", "--name-only", "-z", "--diff-filter=d", ...options], { whole: true }),
    );
    return new Set(records(gitOk(names, "Reading what the hooks changed")));
  };
  const [changed, staged] = [await list(), await list("--cached")];
  const formatted = [...changed].filter((path) => staged.has(path));
  if (formatted.length === 0) return false;
  const stage = checkout.call(["update-index", "-z", "--stdin"], { input: formatted.join("\0") });
  gitOk(await git(stage), "Staging what the hooks changed");
  return true;
}
