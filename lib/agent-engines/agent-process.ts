import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";
import type { Environment } from "./account-environment.ts";

const STDERR_TAIL = 8_000;
const PATIENCE_MS = 2_000;

/** A running command-line agent. */
export type AgentProcess = {
  child: ChildProcessWithoutNullStreams;
  /** The end of what it wrote to its standard error. */
  stderrTail(): string;
  /** Settles once the process is gone, or never came to be. */
  ended: Promise<void>;
  /** Ends the process, in the end by force, and waits for it. */
  end(): Promise<void>;
};

export type AgentStart = {
  binary: string;
  args: readonly string[];
  cwd: string;
  env: Environment;
  /** Asks the process to end when it aborts. */
  signal?: AbortSignal | undefined;
};

export function startAgentProcess({ binary, args, cwd, env, signal }: AgentStart): AgentProcess {
  const child = spawn(binary, args, { cwd, env, stdio: "pipe" });
  let stderr = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    stderr = (stderr + text).slice(-STDERR_TAIL);
  });
  child.stdin.on("error", () => {}); // It reads no more, and its end tells why.
  const stop = () => void child.kill();
  const ended = new Promise<void>((resolve) => {
    child.on("close", () => resolve());
    child.on("error", () => {
      // Without a process there is nothing to wait for.
      if (child.pid === undefined) resolve();
    });
  }).finally(() => signal?.removeEventListener("abort", stop));
  if (signal?.aborted) stop();
  else signal?.addEventListener("abort", stop, { once: true });

  async function end(): Promise<void> {
    stop();
    const force = setTimeout(() => child.kill("SIGKILL"), PATIENCE_MS);
    await ended;
    clearTimeout(force);
  }
  return { child, stderrTail: () => stderr.trim(), ended, end };
}
