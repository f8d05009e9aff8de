import { type ChildProcess, type SpawnOptions, spawnSync } from "node:child_process";
import { closeSync, openSync } from "node:fs";
import type { Log } from "../log.ts";

const PS_TIMEOUT_MS = 3_000;
const PS_ATTEMPTS = 4;

export type Spawn = (command: string, args: string[], options: SpawnOptions) => ChildProcess;

export type EngineProgram = {
  nodeExecutable: string;
  enginePath: string;
  runId: string;
  environment: Record<string, string>;
  /** The open file that takes what the engine writes to its standard output. */
  frames: number;
  stderrPath: string;
};

/** Starts an engine in a process group of its own. It writes to files, so that it can outlive this process. */
export function startEngineProcess(
  { nodeExecutable, enginePath, runId, environment, frames, stderrPath }: EngineProgram,
  spawn: Spawn,
  log: Log,
): ChildProcess {
  const stderr = openStderr(stderrPath, (error) => log(`Run ${runId}'s engine starts without a stderr log.`, error));
  try {
    const child = spawn(nodeExecutable, [enginePath, runId], {
      stdio: ["pipe", frames, stderr ?? "ignore"],
      detached: true,
      env: environment,
    });
    child.stdin?.on("error", () => {}); // An engine that has ended reads no more, and its log tells how it ended.
    child.unref();
    return child;
  } finally {
    if (stderr !== null) closeSync(stderr);
  }
}

/** Tells an engine what to do. Its input stays open until `holdTools` settles, which holds back its tools. */
export function instructEngine(
  { stdin }: ChildProcess,
  payload: object,
  holdTools: Promise<unknown> | undefined,
): void {
  // Only once the start is recorded: should this process die before, the engine finds no work and ends by itself. But
  // not later, or all that follows the start here would hold up the agent.
  queueMicrotask(async () => {
    stdin?.write(`${JSON.stringify(payload)}\n`);
    await Promise.allSettled([holdTools]);
    stdin?.end();
  });
}

/** Whether the process runs this engine program, and is no other one that got its number since. */
export function runsEngine(pid: number, enginePath: string): boolean {
  if (!Number.isInteger(pid) || pid <= 1) return false;
  // The application may have been moved since. And without a locale ps garbles every letter that is not plain, so only
  // what follows the last of those is compared.
  const plainEnd = /[ -~]*$/.exec(enginePath.split("/").slice(-2).join("/"))![0];
  for (let attempt = 0; attempt < PS_ATTEMPTS; attempt++) {
    // Without -ww the line ends where a terminal's would.
    const { status, stdout } = spawnSync("ps", ["-ww", "-p", `${pid}`, "-o", "command="], {
      encoding: "utf8",
      timeout: PS_TIMEOUT_MS,
    });
    // On a busy machine it may be too late to say anything, which says nothing of the process.
    if (status !== null) return stdout.includes(plainEnd);
  }
  return false;
}

function openStderr(path: string, onError: (error: unknown) => void): number | null {
  try {
    return openSync(path, "a", 0o600);
  } catch (error) {
    onError(error);
    return null;
  }
}
