import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished } from "vitest";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import type { ReplayEntry, StreamMessage, ThreadStreamItem } from "#ipc/streams.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { EPHEMERAL_EVENT_KINDS } from "#shared/events/tarn-event.ts";
import type { RunningController } from "./controller.ts";
import { startController } from "./controller.ts";
import type { Script } from "./run-side.ts";
import { temporaryFolder } from "./temporary-folder.ts";

export const SCRIPTED_CONTROLLER = join(import.meta.dirname, "scripted-controller.ts");
export const SCRIPTED_ENGINE = { TARN_LOCAL_ENGINE_DIR: import.meta.dirname };

type Said = Exclude<ThreadStreamItem, { type: "open" }>;

/** A controller process whose engines do what their prompts say, and a project in a folder of its own. */
export async function startScriptedController({ dataDir = "", env = {} } = {}) {
  const directory = dataDir || join(await temporaryFolder(), "controller");
  const controller = await startController(directory, { ...SCRIPTED_ENGINE, ...env }, SCRIPTED_CONTROLLER);
  onTestFinished(() => controller.kill());
  const folder = join(directory, "../project");
  await mkdir(folder, { recursive: true });
  const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path: folder });
  return { dataDir: directory, controller, projectId };
}

/** A thread as a window follows it, whatever becomes of the controller behind it. */
export class Conversation {
  readonly threadId: string;
  controller: RunningController;
  readonly #streams: StreamMessage[][] = [];

  constructor(controller: RunningController, threadId: string = randomUUID()) {
    this.controller = controller;
    this.threadId = threadId;
  }

  /** Starts the thread with its first run and gives the run's id. */
  async start(projectId: string, script: Script, place: "directory" | "sandbox" = "directory"): Promise<string> {
    const { threadId } = this;
    const intent = { prompt: JSON.stringify(script) };
    const start = { threadId, projectId, place, intent };
    const { firstRun } = await this.controller.request<{ firstRun: { id: string } }>("startThread", start);
    this.follow(firstRun.id);
    return firstRun.id;
  }

  async send(script: Script, intent: Partial<RunIntent> = {}, runId: string = randomUUID()): Promise<string> {
    const submission = { runId, threadId: this.threadId, intent: { prompt: JSON.stringify(script), ...intent } };
    await this.controller.request("submitRun", submission);
    return runId;
  }

  /** Opens the thread's stream, which goes on where the last one ended. */
  follow(...runIds: string[]): void {
    const cursors = runIds.map((runId) => ({ runId, fromSeq: this.events(runId).length }));
    this.#streams.push(this.controller.follow({ kind: "thread", threadId: this.threadId, cursors }));
  }

  /** What the streams said so far, but for where they began to read. */
  get said(): Said[] {
    return this.#streams
      .flat()
      .map((message) => {
        if (message.type !== "item") throw new Error(`The stream ended: ${JSON.stringify(message)}`);
        return message.payload as ThreadStreamItem;
      })
      .filter((item) => item.type !== "open");
  }

  /** The run's stored events by their numbers, from 1 on. */
  events(runId: string): TarnEvent[] {
    const events = this.said.flatMap((item) =>
      item.type === "event" && item.runId === runId && !EPHEMERAL_EVENT_KINDS.has(item.event.kind) ? [item] : [],
    );
    events.forEach(({ seq }, index) => {
      if (seq !== index + 1) throw new Error(`Event ${index + 1} of the run came as number ${seq}.`);
    });
    return events.map(({ event }) => event);
  }

  /** What the row of a run that has ended says of that, and the run's last event. */
  async endOf(runId: string) {
    const run = await this.controller.request<{ status: RunStatus; errorMessage: string | null }>("getRun", { runId });
    const stored = this.controller.follow({ kind: "replay", runId });
    await expect.poll(() => stored.at(-1)?.type).toBe("end");
    const last = stored.at(-2);
    const event = last?.type === "item" ? (last.payload as ReplayEntry).event : undefined;
    const told =
      event?.kind === "error" ? event.data.code : event?.kind === "done" ? event.data.result.finalMessage : event?.kind;
    return [run.status, run.errorMessage, told];
  }

  /** Waits until the stream has told the run's end. */
  async ended(runId: string): Promise<void> {
    const hasEnded = () => this.said.some((item) => item.type === "done" && item.runId === runId);
    await expect.poll(hasEnded).toBe(true);
  }
}
