import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import { constants, setPriority } from "node:os";
import { TimeLimit } from "#shared/time-limit.ts";
import type { Environment } from "./account-environment.ts";

const STDERR_TAIL = 8_000;
/** How long a process may take to end, and its last words to arrive. */
const PATIENCE_MS = 2_000;

/** A running command-line agent. */
export type AgentProcess = {
  child: ChildProcessWithoutNullStreams;
  /** The end of what it wrote to its standard error. */
  stderrTail(): string;
  /** Settles once the process is gone and all that it said was read, or when it never came to be. */
  ended: Promise<void>;
  /** Ends the process, by force if need be, and waits for it. */
  end(): Promise<void>;
};

export type AgentStart = {
  binary: string;
  args: readonly string[];
  cwd: string;
  env: Environment;
  /** Ends the process when it aborts. */
  signal?: AbortSignal | undefined;
  /** Leaves the processor to whoever else needs it. */
  inBackground?: boolean | undefined;
};

export function startAgentProcess({ binary, args, cwd, env, signal, inBackground }: AgentStart): AgentProcess {
  const child = spawn(binary, args, { cwd, env, stdio: "pipe" });
  if (inBackground && child.pid !== undefined) lowerPriority(child.pid);
  let stderr = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    stderr = (stderr + text).slice(-STDERR_TAIL);
  });
  child.stdin.on("error", () => {}); // It reads no more, and its end tells why.

  let force: TimeLimit | undefined;
  let silence: NodeJS.Timeout | undefined;
  function stop(): void {
    child.kill();
    force ??= new TimeLimit(PATIENCE_MS, () => child.kill("SIGKILL"));
  }
  // A program that the agent started and left behind may hold its streams open.
  child.on("exit", () => {
    silence = setTimeout(() => {
      child.stdout.destroy();
      child.stderr.destroy();
    }, PATIENCE_MS);
  });
  const ended = new Promise<void>((resolve) => {
    child.on("close", () => resolve());
    child.on("error", () => {
      if (child.pid === undefined) resolve();
    });
  }).finally(() => {
    force?.stop();
    clearTimeout(silence);
    signal?.removeEventListener("abort", stop);
  });
  if (signal?.aborted) stop();
  else signal?.addEventListener("abort", stop, { once: true });

  async function end(): Promise<void> {
    if (child.exitCode === null && child.signalCode === null) stop();
    await ended;
  }
  return { child, stderrTail: () => stderr.trim(), ended, end };
}

function lowerPriority(pid: number): void {
  try {
    setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  } catch {} // It has ended, or the system has no such thing.
}
