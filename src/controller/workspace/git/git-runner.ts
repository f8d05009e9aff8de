import { ARCHIVES_AS_FILES } from "#lib/agent-engines/environment.ts";
import { isSecret } from "#lib/agent-engines/key-variables.ts";
import { NETWORK_VARIABLES } from "#lib/runtime/network-environment.ts";
import { KeptOutput, ToolProcess } from "../../base/tool-process.ts";

export type GitCall = {
  argv: readonly string[];
  cwd: string;
  /** A command that starts git in turn, and limits what it can do with all that it starts. */
  within?: readonly string[] | undefined;
  /** Laid over the writer's environment. */
  env?: Record<string, string>;
  signal?: AbortSignal;
  /** Keep all of the output. What is parsed as a list must not end early without anyone noticing. */
  whole?: boolean;
  /** What git reads from its standard input, which is closed otherwise. */
  input?: string | Uint8Array;
  /** In place of the writer's own. */
  timeoutMs?: number;
  /**
   * The application does this by itself, and nothing of the person's hangs on it: git gets only what it needs of the
   * environment, and ends when this process does.
   */
  unasked?: boolean;
};

export type GitResult = {
  /** Null when git took too long and was stopped. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  /** The output was longer than what was kept. */
  cut: boolean;
};

/** Runs the person's own git. It never asks for anything, and it answers in English, whatever the exit code. */
export type GitRunner = (call: GitCall) => Promise<GitResult>;

export type GitRunnerOptions = {
  /** How long one command may take, with all that its hooks start. */
  timeoutMs?: number;
  /** How much is kept of each of the two outputs. */
  outputBytes?: number;
  env?: NodeJS.ProcessEnv;
};

export const GIT_LIMITS = { timeoutMs: 300_000, outputBytes: 4_194_304 };

const DETAIL_LENGTH = 600;

const LEFT_OUT = ["SSH_ASKPASS", ARCHIVES_AS_FILES];

/** What git and the hooks that it starts see: no secret, no leftover of another git, and nobody to answer a question. */
export function baseEnv(source: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return {
    ...pick(source, (name) => !name.startsWith("GIT_") && !LEFT_OUT.includes(name) && !isSecret(name)),
    GIT_TERMINAL_PROMPT: "0",
    GIT_EDITOR: ":",
    GIT_SEQUENCE_EDITOR: ":",
    GIT_MERGE_AUTOEDIT: "no",
    GCM_INTERACTIVE: "never",
    LANGUAGE: "en",
  };
}

/** What git needs to find its programs and the person's settings, to reach a remote and to sign in there. */
const NEEDED = new RegExp(
  `^(?:${[
    "PATH|HOME|USER|LOGNAME|SHELL|TMPDIR|TZ|LANG|LC_.+|__CF_USER_TEXT_ENCODING|DEVELOPER_DIR|XDG_.+",
    "SSH_AUTH_SOCK|GNUPGHOME|KRB5CCNAME|DISPLAY|WAYLAND_DISPLAY|DBUS_SESSION_BUS_ADDRESS",
    ...NETWORK_VARIABLES,
  ].join("|")})$`,
);

function pick(source: NodeJS.ProcessEnv, isPicked: (name: string) => boolean): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(source).filter(([name]) => isPicked(name)));
}

/** Whether git, or a hook of its, failed for want of room. */
export function saysNoRoom({ stdout, stderr }: Pick<GitResult, "stdout" | "stderr">): boolean {
  // It gives no reason when it cannot write a branch.
  return /no space left on device|out of diskspace|disk quota exceeded|couldn't write '.+\.lock'/i.test(
    stderr || stdout,
  );
}

/** The output of a command that ended well; otherwise fails with what git said about it. */
export function gitOk(result: Pick<GitResult, "exitCode" | "stdout" | "stderr">, what: string): string {
  const { exitCode, stdout, stderr } = result;
  if (exitCode === 0) return stdout;
  const detail = (stderr || stdout).trim().slice(0, DETAIL_LENGTH);
  const failure = new Error(detail ? `${what} failed: ${detail}` : `${what} failed.`);
  // The person then reads what to do about it.
  throw saysNoRoom(result) ? Object.assign(failure, { code: "ENOSPC" }) : failure;
}

/** Starts a git for `createGitRunner` and for whoever reads its output in another way. */
export function gitStarter({ timeoutMs = GIT_LIMITS.timeoutMs, env = process.env }: GitRunnerOptions = {}) {
  return ({ unasked = false, ...call }: GitCall) =>
    new ToolProcess({
      program: "git",
      timeoutMs,
      ...call,
      argv: ["--no-pager", ...call.argv],
      env: { ...baseEnv(unasked ? pick(env, (name) => NEEDED.test(name)) : env), ...call.env },
      endsWithThisProcess: unasked,
    });
}

export function createGitRunner(options: GitRunnerOptions = {}): GitRunner {
  const start = gitStarter(options);
  const { outputBytes = GIT_LIMITS.outputBytes } = options;
  return async (call) => {
    const { signal } = call;
    if (signal?.aborted) throw abortError(signal);
    const git = start(call);
    const stop = () => git.stop();
    signal?.addEventListener("abort", stop);
    try {
      const limit = call.whole ? Number.POSITIVE_INFINITY : outputBytes;
      const stdout = new KeptOutput(git.stdout, limit);
      const stderr = new KeptOutput(git.stderr, limit);
      const exitCode = await git.ended;
      if (signal?.aborted) throw abortError(signal);
      return { exitCode, stdout: stdout.text, stderr: git.errorText(stderr), cut: stdout.cut || stderr.cut };
    } finally {
      signal?.removeEventListener("abort", stop);
    }
  };
}

function abortError({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new DOMException("The operation was aborted.", "AbortError");
}
