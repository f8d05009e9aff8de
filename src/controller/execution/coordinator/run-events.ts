import type { Log } from "#lib/log.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunBus } from "../../streams/run-bus.ts";

export type TerminalEvent = Extract<TarnEvent, { kind: "done" | "error" }>;

export function isTerminal(event: TarnEvent | undefined): event is TerminalEvent {
  return event?.kind === "done" || event?.kind === "error";
}

export function runError({ code, message }: { code: string; message: string }): TerminalEvent {
  return { kind: "error", data: { code, message } };
}

/** The events that the coordinator itself adds to a run, and the one that ends it. */
export class RunEvents {
  readonly #bus: RunBus;
  readonly #log: Log;

  constructor(bus: RunBus, log: Log) {
    this.#bus = bus;
    this.#log = log;
  }

  /** Stores an event that the run can do without: a failure is only logged. */
  async publish(runId: string, event: TarnEvent): Promise<void> {
    try {
      await this.#bus.publish(runId, event);
    } catch (error) {
      this.#log(`Could not store a ${event.kind} event for run ${runId}.`, error);
    }
  }

  /** The run's last event, when it tells how the run ended. */
  lastTerminal({ id, nextSeq }: Pick<Run, "id" | "nextSeq">): TerminalEvent | null {
    const event = this.#bus.read(id, nextSeq - 1, 1)[0]?.event;
    return isTerminal(event) ? event : null;
  }
}
