import { cutText } from "#shared/cut-text.ts";
import type { GitResult } from "../workspace/git/git-runner.ts";
import { BORROWED, HookReach } from "./hook-reach.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

export type HookFailure = {
  /** The hook, as in "pre-commit hook", or "git". */
  blockedBy: string;
  /** Other files could satisfy it. */
  fixable: boolean;
};

const MAX_OUTPUT = 4_000;
/** What a hook says first and last tells why it failed. */
const MAX_JUDGED = 65_536;

const HOOK = /(?:^|[\s"'`(/\\])(pre-commit|prepare-commit-msg|commit-msg|pre-merge-commit|post-commit)\b/gi;

/** What no edit of a file can help. */
const OUTSIDE_THE_FILES = new RegExp(
  [
    "getaddrinfo|EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ETIMEDOUT|socket hang up",
    "network error|network is unreachable|self[- ]signed certificate",
    "unable to get local issuer certificate|unable to verify the first certificate",
    "401 Unauthorized|403 Forbidden|authentication failed|could not read Username|Permission denied \\(publickey\\)",
    "npm (?:ERR!|error) code (?:E401|E403|ENEEDAUTH)",
    // A package that only the thread's copy has was installed for its container.
    "invalid ELF header|not a mach-o file|exec format error|for another platform",
  ].join("|"),
  "i",
);

/**
 * The lines that tell of a program which this machine does not have or cannot run, as shells, env and git write them. A
 * checker that refuses with ": not found" is none of these.
 */
const SCRIPT = String.raw`(?:[^:]*(?:\.husky|hooks)/[^:]+|(?:[^:]*/)?(?:(?:ba|da|z|k)?sh|(?:pre|post|prepare|commit)-[a-z-]+))`;
const NOT_STARTED = [
  String.raw`${SCRIPT}: (?:line )?(?:\d+: )?[^\s:]+: (?:command )?not found`,
  String.raw`${SCRIPT}:\d+: command not found: \S+`,
  String.raw`${SCRIPT}: (?:line )?(?:\d+: )?[^\s:]+: (?:cannot execute.*|permission denied)`,
  String.raw`(?:\S*/)?env: \S+: no such file or directory`,
  "(?:error|fatal): cannot (?:spawn|run|exec) .*(?:pre|post|prepare|commit)-[a-z-]+.*",
].map((line) => new RegExp(String.raw`^${line}\s*$`, "im"));

/** What the programs that started a missing one add to that. */
const ABOUT_MISSING =
  /^\s*(?:$|husky - |npm (?:ERR!|error|notice|warn)|\S*ELIFECYCLE|error Command failed with exit code 127|info Visit |Not committing merge; )/i;

/** What a system says when a hook needs more than the limit lets it have. */
const PATH = String.raw`((?:/|~/|\.\./)[^'"\`:\n]{1,1000})`;
const KEPT_FROM = /read-only file system|\bEROFS\b|cannot connect to the docker daemon|sandbox_apply/i;
const NOT_PERMITTED = new RegExp(
  String.raw`${PATH}['"\`]?: operation not permitted|operation not permitted(?:, \w+|:) ['"]${PATH}`,
  "gi",
);
const LIMIT_IN_THE_WAY =
  "Tarnwick runs your hooks over an agent’s work so that they write only in the files that are committed, in temporary folders and in the caches of tools, and do not reach Docker. This hook needs more. Change the hook, then try again. It said:";

/** The program that a line says is missing. */
const MISSING_PROGRAM = new RegExp(
  [
    String.raw`command not found: (\S+)`,
    String.raw`([^\s:\`]{1,200})\`?:? (?:command )?not found`,
    String.raw`env: ['‘]?([^\s'’]+)['’]?: no such file`,
    String.raw`cannot (?:spawn|run|exec) (\S+?):`,
    String.raw`(\S{1,200}): bad interpreter`,
  ].join("|"),
  "gi",
);

/** The same where nothing is reached but this machine's own address. */
const NOT_REACHED = new RegExp(
  [
    "could not resolve host|no such host|name resolution|ENETUNREACH",
    "ENOTCACHED|ERR_PNPM_NO_OFFLINE|in offline mode",
    // Version managers, whose settings are closed.
    "no version is set for",
  ].join("|"),
  "i",
);
/** A filter, too, can lack a key, and Git objects. */
const FILTER_FAILED = /\b(?:clean|smudge|external) filter .*failed/i;
const OBJECTS_MISSING = new RegExp(`promisor remote|cannot read object|${BORROWED}`, "i");

function closedNote(program: "hook" | "filter" | "Git", next: string): string {
  return `Your ${program} ran over an agent’s work that nobody has looked at yet, so it got no network, and of your home folder only its tools. It needs more. Look at the changes, then ${next}. It said:`;
}

export const COMMIT_AGAIN = "press “Commit again”";

/** Tells the person that something failed for want of what filters get once somebody asks, and what to do `next`. */
export function closedFilterNote({ message }: Error, next: string): string | null {
  const program = FILTER_FAILED.test(message) ? "filter" : OBJECTS_MISSING.test(message) ? "Git" : null;
  return program && `${closedNote(program, next)}\n\n${message}`;
}

/**
 * Tells from its output which hook refused a commit, and whether an agent that edits the files could help. One that does
 * not give its name is the `likely` one.
 */
export function classifyHookFailure(output: string, likely = "pre-commit"): HookFailure {
  const [, named = likely] = [...output.matchAll(HOOK)].at(-1) ?? [];
  const hook = named.toLowerCase();
  const isAboutMessage = hook === "commit-msg" || hook === "prepare-commit-msg";
  return { blockedBy: `${hook} hook`, fixable: !isAboutMessage && !OUTSIDE_THE_FILES.test(output) };
}

/** Whether a program that a hook needs is missing here or can't run, so that nothing was checked. */
export function couldNotStart(result: GitResult, checkout: ScratchCheckout): boolean {
  if (result.exitCode === 0 || isTooClosed(result, checkout)) return false;
  // A hook that goes on after that has checked something.
  const last = outputOf(result)
    .split("\n")
    .findLast((line) => !ABOUT_MISSING.test(line));
  return last !== undefined && NOT_STARTED.some((line) => line.test(last));
}

/** Whether the limit made a hook fail, which no change to the files can help. */
export function isLimitInTheWay(result: GitResult, { path: folder, limit }: ScratchCheckout): boolean {
  if (!limit) return false;
  const output = outputOf(result);
  const refused = Array.from(output.matchAll(NOT_PERMITTED), ([, before, after]) => before ?? after!);
  return KEPT_FROM.test(output) || refused.some((path) => !path.startsWith(folder));
}

/** Tells the person that a hook failed because of the limit, and what to do `next`; null when it did not. */
export function limitNote(result: GitResult, checkout: ScratchCheckout, next: string): string | null {
  if (isTooClosed(result, checkout)) return closedNote("hook", next);
  return isLimitInTheWay(result, checkout) ? LIMIT_IN_THE_WAY : null;
}

/** Whether a hook failed for want of what it does not get while nobody has looked at the work. */
export function isTooClosed(result: GitResult, checkout: ScratchCheckout): boolean {
  const { limit } = checkout;
  if (!(limit instanceof HookReach) || result.exitCode === 0) return false;
  const output = outputOf(result);
  if (isLimitInTheWay(result, checkout) || NOT_REACHED.test(output) || OUTSIDE_THE_FILES.test(output)) return true;
  // What is closed looks as if it were missing.
  const programs = Array.from(output.matchAll(MISSING_PROGRAM), ([, ...names]) => names.find(Boolean)!);
  return (
    programs.some((name) => limit.hasProgram(name)) ||
    limit.namesClosed(output) ||
    (/\bnot found\b/i.test(output) && limit.hooksNameClosed)
  );
}

/** As much of it as a person or an agent reads. */
export function shown(result: GitResult): string {
  return cutText(outputOf(result).trim(), MAX_OUTPUT);
}

function outputOf({ stdout, stderr }: GitResult): string {
  const output = `${stdout}\n${stderr}`;
  return output.length > MAX_JUDGED ? `${output.slice(0, MAX_JUDGED / 2)}\n${output.slice(-MAX_JUDGED / 2)}` : output;
}
