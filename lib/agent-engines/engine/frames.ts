import type { Log } from "#lib/log.ts";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import type { RelayedUsage } from "../usage-relay.ts";
import type { TurnEnd } from "./driver.ts";
import { StreamMerger } from "./stream-merger.ts";
import { writeWhole } from "./write-whole.ts";

/** What the person asked last before the process paused, and what an API model needs to go on. */
export type PauseCheckpoint = {
  ask: { token: string; toolName: string; args: Record<string, unknown>; toolCallId: string };
  priorMessages: unknown[];
};

/** What the process tells the controller: a JSON object a line, and after the one that ends the run nothing more. */
export class Frames {
  readonly #output: number;
  readonly #log: Log;
  readonly #startedAt = performance.now();
  #usage: Extract<TarnEvent, { kind: "usage" }>["data"] | null = null;
  readonly #events = new StreamMerger((event) => this.#write(event));
  #isEnded = false;

  constructor({ output, log }: { output: number; log: Log }) {
    this.#output = output;
    this.#log = log;
  }

  get isEnded(): boolean {
    return this.#isEnded;
  }

  event(event: TarnEvent): void {
    if (this.#isEnded) return;
    // The controller would drop it just as well.
    const { data: checked, error } = tarnEventSchema.safeParse(event);
    if (!checked) return this.#log(`A ${event.kind} event is malformed at ${placesOf(error)}.`);
    if (checked.kind === "usage") this.#usage = checked.data;
    this.#events.take(checked);
  }

  record(usage: RelayedUsage, queryId: string): void {
    if (!this.#isEnded) this.#write({ __usage__: true, queryId, usage });
  }

  /** Ends the run. Only the first end counts. */
  end(end: TurnEnd): void {
    if (this.#isEnded) return;
    const { data: checked, error } = tarnEventSchema.safeParse(end);
    if (!checked)
      return this.fail("ENGINE_FAILED", `The engine ended in a way that is malformed at ${placesOf(error)}.`);
    this.#events.flush();
    this.#isEnded = true;
    this.#write(checked);
  }

  /** Ends the run with an error, and with what it used until then. */
  fail(code: string, message: string): void {
    const usage = this.#usage && { usage: this.#usage, usageAccounting: this.#usage.usageAccounting };
    const elapsedMs = Math.round(performance.now() - this.#startedAt);
    this.end({ kind: "error", data: { code, message, elapsedMs, ...usage } });
  }

  /** Ends the process, but not the run: it goes on with the answer. */
  pause(checkpoint: PauseCheckpoint): void {
    if (this.#isEnded) return;
    this.#events.flush();
    this.#isEnded = true;
    this.#write({ __suspend__: true, checkpoint });
  }

  /** In one piece, so that a killed process leaves no half line. */
  #write(frame: object): void {
    writeWhole(this.#output, Buffer.from(`${JSON.stringify(frame)}\n`));
  }
}

const placesOf = (error: { issues: { path: PropertyKey[] }[] }) =>
  error.issues.map(({ path }) => path.map(String).join(".")).join(", ");
