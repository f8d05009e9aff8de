import { execFile } from "node:child_process";
import { timeLimit } from "#shared/time-limit.ts";
import type { Environment } from "./account-environment.ts";

const TIMEOUT_MS = 5_000;
const MAX_OUTPUT = 1_048_576;

export type CommandOutcome = {
  /** It ended by itself, in time and without an error. */
  ok: boolean;
  stdout: string;
  stderr: string;
};

export type AgentCommand = {
  binary: string;
  args: readonly string[];
  env: Environment;
  cwd?: string;
  timeoutMs?: number;
  maxOutput?: number;
  signal?: AbortSignal;
};

/**
 * Runs a short command of an agent's program. What went wrong shows in the outcome; it fails only with `TimeLimitReached`,
 * which tells nothing of the program: a busy machine is enough.
 */
export function runAgentCommand({
  binary,
  args,
  maxOutput = MAX_OUTPUT,
  timeoutMs = TIMEOUT_MS,
  signal,
  ...options
}: AgentCommand) {
  const late = timeLimit(timeoutMs);
  return new Promise<CommandOutcome>((resolve, reject) => {
    const child = execFile(
      binary,
      args,
      {
        ...options,
        maxBuffer: maxOutput,
        killSignal: "SIGKILL",
        signal: AbortSignal.any([late, ...(signal ? [signal] : [])]),
      },
      (error, stdout, stderr) =>
        error && late.aborted
          ? reject(late.reason)
          : resolve({ ok: error === null, stdout: stdout.trim(), stderr: stderr.trim() }),
    );
    child.stdin?.on("error", () => {}).end();
  });
}
