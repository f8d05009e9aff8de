import { cutText } from "#shared/cut-text.ts";
import type { SetupStep } from "#shared/events/progress.ts";
import type { RunEvents } from "./run-events.ts";

type StepId = "workspace" | "image" | "toolchain" | "sandbox" | "tools" | "services" | "apps" | "provider";

type Step = { id: StepId; label: string; category: "prep" | "sandbox"; startedAt: number; isShown: boolean };

const MAX_ERROR = 1_000;

/**
 * Shows how a run is made ready. One step is current at a time, and what fails meanwhile is charged to it. A step with
 * nothing to do is never shown.
 */
export class SetupSteps {
  readonly #events: RunEvents;
  readonly #runId: string;
  readonly #startedAt = Date.now();
  #current: Step | null = null;
  #anyShown = false;

  constructor(events: RunEvents, runId: string) {
    this.#events = events;
    this.#runId = runId;
  }

  /** Makes the next step current. */
  begin(id: StepId, label: string, category: Step["category"] = "sandbox"): void {
    this.#current = { id, label, category, startedAt: Date.now(), isShown: false };
  }

  isCurrent(id: StepId): boolean {
    return this.#current?.id === id;
  }

  /** Whether the current step has something to do. */
  get isShown(): boolean {
    return this.#current?.isShown ?? false;
  }

  /** Shows that the step has something to do. Word that comes once the step is over is dropped. */
  announce(id: StepId, { label, note }: { label?: string | undefined; note?: string } = {}): void {
    const step = this.#current;
    if (step?.id !== id) return;
    if (!step.isShown) step.startedAt = Date.now();
    step.isShown = true;
    step.label = label ?? step.label;
    this.#step(step, "running", { note });
  }

  /** Shows the current step if nothing did so far. */
  reveal(label?: string): void {
    if (this.#current && !this.#current.isShown) this.announce(this.#current.id, { label });
  }

  /** The current step went well. */
  finish(note?: string): void {
    const step = this.#current;
    this.#current = null;
    if (step?.isShown) this.#step(step, "done", { note });
  }

  /** The current step went wrong, which is shown in any case. */
  fail(error: string, note?: string): void {
    const step = this.#current;
    this.#current = null;
    if (step) this.#step(step, "error", { note, error: cutText(error, MAX_ERROR) });
  }

  /** Says that all was there already, unless some step had something to do. */
  tellReuse(): void {
    if (this.#anyShown) return;
    const step: Step = {
      id: "workspace",
      label: "Reusing sandbox",
      category: "prep",
      startedAt: this.#startedAt,
      isShown: true,
    };
    this.#step(step, "running");
    this.#step(step, "done");
  }

  #step(
    { id, label, category, startedAt }: Step,
    status: SetupStep["status"],
    { note, error }: { note?: string | undefined; error?: string } = {},
  ): void {
    this.#anyShown = true;
    const elapsed = status === "running" ? {} : { elapsedMs: Math.max(0, Date.now() - startedAt) };
    const data = { id: `local-${id}`, label, category, status, startedAt, ...elapsed };
    void this.#events.publish(this.#runId, {
      kind: "setup.step",
      data: { ...data, ...(note && { note }), ...(error && { error }) },
    });
  }
}
