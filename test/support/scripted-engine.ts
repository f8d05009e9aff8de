import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { FramePage } from "#lib/desktop-agent/engine-exchange.ts";
import { EngineHost, type EngineHostOptions } from "#lib/desktop-agent/engine-host.ts";
import { endGroup } from "./end-group.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** What the engine of a test does. After its last step it ends without a word. */
export type EngineStep =
  /** Writes a frame: an event or a marker. */
  | { write: object }
  /** Writes a text as it is: a part of a line, say. */
  | { writeText: string }
  | { writeMany: { frame: object; times: number } }
  /** Writes so many pieces of the text "p", one soon after another. */
  | { speak: number }
  /** Writes to standard error. */
  | { warn: string }
  /** Asks the person under this token, waits, and writes the answer as the label of a status. */
  | { ask: string }
  /** Waits until it is to go on without waiting, and says that so many workers did. */
  | { background: number }
  /** Asks the person under this token, and ends until there is an answer. */
  | { pause: string }
  /** Ends with a result that has this final message. */
  | { done: string }
  /** Ends with a result that tells this failure, as agents do. */
  | { giveUp: string }
  /** Ends with an error of this message. */
  | { fail: string }
  | { exit: number }
  | { die: NodeJS.Signals }
  /** Works on and on. */
  | { hang: true }
  /** From here on it only says "Not yet." when it is asked to stop. */
  | { ignoreStop: true }
  /** Writes its environment as the label of a status. */
  | { tellEnvironment: true }
  /** Starts a program that outlives it, and writes the program's process id as the label of a status. */
  | { startTool: true };

/**
 * An engine host whose engines do what their payload's `steps` say. What it started is ended after the test, with all
 * that this started.
 */
export async function scriptedEngines(options: Partial<EngineHostOptions> = {}) {
  const runsDir = options.runsDir ?? join(await temporaryFolder(), "engine-runs");
  const children: ChildProcess[] = [];
  const host = new EngineHost({
    engineDir: import.meta.dirname,
    spawn(...start) {
      const child = spawn(...start);
      children.push(child);
      return child;
    },
    ...options,
    runsDir,
  });
  onTestFinished(() => {
    host.stop();
    for (const { pid } of children) if (pid) endGroup(pid);
  });
  return {
    host,
    runsDir,
    /** Starts an engine, of a new run unless one is given. */
    async start(steps: EngineStep[], { runId = randomUUID() as string, generation = 1 } = {}): Promise<string> {
      host.setRunEnvironment(runId, {});
      await host.start(runId, generation, `${runId}-${generation}`, { steps });
      return runId;
    },
  };
}

/** Reads a run's frames from the first on, until its engine has ended or a page meets the condition. */
export async function readFrames(
  host: EngineHost,
  runId: string,
  { generation = 1, until = () => false }: { generation?: number; until?: (page: FramePage) => boolean } = {},
) {
  const frames: FramePage["events"] = [];
  for (;;) {
    const page = await host.read(runId, generation, frames.length);
    frames.push(...page.events);
    if ((page.done && frames.length === page.tail) || until(page)) return frames;
    if (page.events.length === 0) await host.waitForChange(runId, 1_000);
  }
}
