import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { constants } from "node:os";
import { Readable } from "node:stream";
import { TimeLimit } from "#shared/time-limit.ts";
import type { Environment } from "../account-environment.ts";
import type { CommandEnd, CommandOptions } from "./place.ts";

/** More than any file or listing that a tool works with. */
const MOST_OUTPUT = 64 * 1024 * 1024;
/** A process that left the command's group may hold its output open. */
const LAST_OUTPUT_MS = 500;

export type ProcessStart = {
  program: string;
  args: readonly string[];
  env: Environment;
  cwd?: string;
  /** Ends the process with all that it started. */
  stop(child: ChildProcess): void | Promise<void>;
};

/** Runs a program to its end, in a process group of its own. */
export async function runProcess(
  { program, args, env, cwd, stop }: ProcessStart,
  { stdin = "", timeoutMs, signal, onOutput }: Omit<CommandOptions, "cwd" | "readOnly">,
): Promise<CommandEnd> {
  signal?.throwIfAborted();
  // Through the fourth of them the command notices that this process is gone.
  const child = spawn(program, args, {
    env,
    ...(cwd && { cwd }),
    detached: true,
    stdio: ["pipe", "pipe", "pipe", "pipe"],
  });
  const exited = once(child, "exit") as Promise<[number | null, NodeJS.Signals | null]>;
  const closed = once(child, "close");
  // Whoever waits for it hears of the failure.
  closed.catch(() => {});

  let isStopped = false;
  let isTooMuch = false;
  const end = async () => {
    isStopped = true;
    try {
      await stop(child);
    } catch {
      child.kill("SIGKILL"); // At least the program itself.
    }
  };
  const outputs = (["stdout", "stderr"] as const).map((stream) => {
    const chunks: Buffer[] = [];
    let length = 0;
    if (onOutput) child[stream]!.setEncoding("utf8").on("data", (chunk: string) => onOutput(chunk, stream));
    else
      child[stream]!.on("data", (chunk: Buffer) => {
        length += chunk.length;
        if (length <= MOST_OUTPUT) chunks.push(chunk);
        else if (!isTooMuch) {
          isTooMuch = true;
          void end();
        }
      });
    return () => Buffer.concat(chunks);
  });
  feed(child, stdin);

  let timedOut = false;
  const expire = () => {
    timedOut = true;
    void end();
  };
  const limit = timeoutMs === undefined ? undefined : new TimeLimit(timeoutMs, expire);
  signal?.addEventListener("abort", end, { once: true });
  let silence: NodeJS.Timeout | undefined;
  try {
    const [code, killedBy] = await exited;
    if (!isStopped) await stop(child);
    silence = setTimeout(() => {
      child.stdout!.destroy();
      child.stderr!.destroy();
    }, LAST_OUTPUT_MS);
    await closed;
    if (isTooMuch) throw new Error(`The command wrote more than ${MOST_OUTPUT / 1024 / 1024} MB.`);
    const exitCode = code ?? 128 + constants.signals[killedBy!];
    return { exitCode: isStopped ? null : exitCode, stdout: outputs[0]!(), stderr: outputs[1]!(), timedOut };
  } finally {
    limit?.stop();
    clearTimeout(silence);
    signal?.removeEventListener("abort", end);
    child.stdio[3]?.destroy();
  }
}

function feed(child: ChildProcess, input: string | Uint8Array | Readable): void {
  const stdin = child.stdin!;
  stdin.on("error", () => {}); // The program may end without reading it all.
  if (input instanceof Readable) input.pipe(stdin);
  else stdin.end(input);
}
