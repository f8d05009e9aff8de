import type { PushRefusal } from "#ipc/delivery.ts";
import { withoutCredentials } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import { classifyGitExit, gitCouldNotPromptForLogin } from "#lib/runtime/git-errors.ts";
import { textEnd } from "#shared/cut-text.ts";
import { commitOf } from "../workspace/git/branch-standing.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import type { Remote } from "../workspace/git/remote.ts";
import type { GitSetting } from "../workspace/git/repository-settings.ts";
import type { GitWriter } from "./git-writer.ts";
import { UNLIMITED_HOOKS } from "./hook-limit.ts";
import { deletedSentence } from "./thread-branches.ts";
import { UnaskedPush } from "./unasked-push.ts";

export type BranchPush = {
  repoRoot: string;
  remote: Remote;
  /** The thread's branch, with the commit that is on record for it. */
  branch: string;
  tip: string;
  /** Whether a commit is one of the thread's. */
  isOwnCommit(sha: string): boolean;
  /** The person did not ask for it just now. */
  unasked: boolean;
  /** Settings of the repository's that name programs, as far as the person knows them. */
  programs: readonly GitSetting[];
  /** The folder with the application's data. */
  dataDir: string;
};

export type PushOutcome =
  /** `forced` tells that the push replaced what an earlier one of the thread had left. */
  | { status: "pushed"; sha: string; forced: boolean }
  | {
      status: "failed";
      reason: Extract<PushRefusal, "branch-moved" | "rejected" | "sign-in" | "failed">;
      message: string;
    };

/** Only the one branch, whatever the person's settings add to a push. */
const ONE_BRANCH = ["--no-follow-tags", "--recurse-submodules=no"];
/** What Git says besides what went wrong. */
const NOISE = /^(?:To |Done$|hint: |error: failed to push some refs to )/;
/** Git says so once it has signed in. */
const HELD_BACK = "error: failed to push some refs to ";
const MAX_DETAIL = 4_000;
/** Another push of the branch was faster, such as one that outlived the last controller. */
const OUTRUN = /cannot lock ref|reference already exists|failed to update ref|could not lock config file/i;

/**
 * Pushes a thread's branch with the person's own login and hooks. It replaces what the remote has only when that is a
 * commit of the same thread.
 */
export async function pushThreadBranch(git: GitWriter, push: BranchPush): Promise<PushOutcome> {
  const { repoRoot, remote, branch, tip, isOwnCommit, unasked, programs, dataDir } = push;
  const ref = `refs/heads/${branch}`;
  const standing = await commitOf(repoRoot, ref);
  if (standing === null && (await commitOf(repoRoot, tip))) return failed("branch-moved", deletedSentence(branch, tip));
  if (standing !== tip)
    return failed(
      "branch-moved",
      `The branch ${branch} was changed outside Tarnwick, so it is not pushed from here. Push it with Git yourself, or commit again.`,
    );
  const refspec = `${ref}:${ref}`;
  const guard = unasked ? await UnaskedPush.prepare({ git, repoRoot, remote: remote.name, programs, dataDir }) : null;
  if (guard?.isUnlimited) return failed("failed", `${UNLIMITED_HOOKS} Push this thread’s branch yourself.`);
  const run = (...options: string[]) =>
    git({
      argv: ["-c", "core.abbrev=no", "push", "--porcelain", ...ONE_BRANCH, ...options, "--", remote.name, refspec],
      cwd: repoRoot,
      ...(guard && { env: guard.env }),
    });
  const pushed = async (forced: boolean): Promise<PushOutcome> => {
    await guard?.follow(branch);
    return { status: "pushed", sha: tip, forced };
  };
  // The guard shows Git settings of ours, where this would land.
  const upstream = guard ? [] : ["--set-upstream"];

  if (guard) {
    const probe = await run("--dry-run", "--force");
    if (probe.exitCode !== 0) return failure(probe, push);
    const refusal = await guard.refusal(ref, tip, remoteTipFromForcedDryRun(probe.stdout, refspec));
    if (refusal) return failure({ ...refusal, stderr: `${refusal.stderr}\n${HELD_BACK}` }, push);
  }
  let first = await run(...upstream);
  if (first.exitCode !== 0 && OUTRUN.test(first.stdout + first.stderr)) first = await run(...upstream);
  if (first.exitCode === 0) return pushed(false);
  if (!wasRejected(first, refspec)) return failure(first, push);

  // Only asks what the remote has, through the person's own Git.
  const probe = await run("--dry-run", "--force", "--no-verify");
  if (probe.exitCode !== 0) return failure(probe, push);
  const theirs = remoteTipFromForcedDryRun(probe.stdout, refspec);
  if (!theirs || !isOwnCommit(theirs)) return foreignTip(branch);
  // Nobody else's work is lost if the remote moves just now.
  const second = await run(`--force-with-lease=${ref}:${theirs}`, ...upstream);
  if (second.exitCode === 0) return pushed(true);
  return wasRejected(second, refspec) ? foreignTip(branch) : failure(second, push);
}

/** Whether Git itself held the push back for what the remote has. A hook may say the same words. */
function wasRejected({ stdout }: GitResult, refspec: string): boolean {
  return stdout.split("\n").some((line) => line.startsWith(`!\t${refspec}\t[rejected] `));
}

function remoteTipFromForcedDryRun(stdout: string, refspec: string): string | null {
  // "+\t<refspec>\t<the remote's tip>...<ours> (forced update)", or " \t<refspec>\t<the remote's tip>..<ours>"
  const line = stdout.split("\n").find((line) => /^[+ ]/.test(line) && line.startsWith(`\t${refspec}\t`, 1));
  return /\t([0-9a-f]{40,64})\.{2,3}[0-9a-f]{40,64}\b/.exec(line ?? "")?.[1] ?? null;
}

function failure({ exitCode, stdout, stderr }: GitResult, { branch, remote, unasked }: BranchPush): PushOutcome {
  const said = `${stderr}\n${stdout}`;
  // Later, when Git has signed in, it is a hook that speaks of logins.
  const hasSignedIn = stderr.split("\n").some((line) => line.startsWith(HELD_BACK));
  if (!hasSignedIn && (classifyGitExit(exitCode, said) === "auth_failed" || gitCouldNotPromptForLogin(said)))
    return failed(
      "sign-in",
      unasked
        ? `Git couldn't sign in to ${remote.name} by itself. Push this thread’s branch yourself.`
        : `Git couldn't sign in to ${remote.name}. Push once from a terminal so Git remembers your login, then try again.`,
    );
  const lines = `${stdout}\n${stderr}`.split("\n").filter((line) => line.trim() && !NOISE.test(line));
  // "!\t<refspec>\t[remote rejected] (pre-receive hook declined)"
  const detail = lines.map((line) => line.replace(/^!\t[^\t]*\t/, "")).join("\n");
  // A hook tells at the end what it found.
  const reason = textEnd(withoutCredentials(detail), MAX_DETAIL) || "Git gave no reason.";
  return failed("failed", `Could not push ${branch} to ${remote.name}: ${reason}`);
}

function foreignTip(branch: string): PushOutcome {
  return failed(
    "rejected",
    `git push of ${branch} was rejected as non-fast-forward and the remote tip is not a commit from this thread — merge the remote branch locally, then push again.`,
  );
}

function failed(reason: Extract<PushOutcome, { status: "failed" }>["reason"], message: string): PushOutcome {
  return { status: "failed", reason, message };
}
