import { ENGINE_DIED } from "#lib/desktop-agent/engine-exchange.ts";
import type { Log } from "#lib/log.ts";
import type { RunError } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunBus } from "../../streams/run-bus.ts";

export type TerminalEvent = Extract<TarnEvent, { kind: "done" | "error" }>;

/** How a run ended. */
export type RunOutcome = {
  status: "done" | "error" | "cancelled";
  /** Why it was not done, for the person. */
  message?: string | undefined;
  /** The model that the engine names, and the one for which its alias stood. */
  model?: string | undefined;
  sessionModel?: string | undefined;
  /** Where the status does not tell it. */
  cause?: EndCause | undefined;
};

/** Why a run ended that failed with one of these codes. */
const CAUSES: Partial<Record<string, EndCause>> = { [ENGINE_DIED]: "lost", LOCAL_INTERRUPTED: "quit" };

export function isTerminal(event: TarnEvent | undefined): event is TerminalEvent {
  return event?.kind === "done" || event?.kind === "error";
}

export function runError({ code, message }: { code: string; message: string }): TerminalEvent {
  return { kind: "error", data: { code, message } };
}

/** What an engine's last event says about the end. */
export function toldBy(terminal: TerminalEvent): RunOutcome {
  if (terminal.kind === "error") {
    const { code, message } = terminal.data;
    return { status: code === "CANCELLED" ? "cancelled" : "error", message, cause: CAUSES[code] };
  }
  const { outcome, error, model, providerDetails } = terminal.data.result;
  return { status: outcome, message: error?.message, model, sessionModel: providerDetails?.sessionModel };
}

/** Why an engine failed, as its last event tells. Some agents tell it in their result. */
export function failureToldBy(terminal: TerminalEvent): RunError | null {
  if (terminal.kind === "error") return terminal.data;
  const { error, outcome } = terminal.data.result;
  return (outcome === "error" && error) || null;
}

/** The run's last event, when it tells how the run ended. */
export function lastTerminal(bus: RunBus, { id, nextSeq }: Pick<Run, "id" | "nextSeq">): TerminalEvent | null {
  const event = bus.read(id, nextSeq - 1, 1)[0]?.event;
  return isTerminal(event) ? event : null;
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

  lastTerminal(run: Pick<Run, "id" | "nextSeq">): TerminalEvent | null {
    return lastTerminal(this.#bus, run);
  }
}
