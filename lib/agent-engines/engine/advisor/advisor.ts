/*
 * Has a second model look over the lead's shoulder during a turn. The wrapped turn passes each
 * event on and then shows it to the advisor, which logs it and, after enough tool results, asks
 * its model in the background. An answer that holds a verdict becomes an event for the person and
 * a prompt that the lead gets when it next claims its steering. The lead never waits for a look,
 * and a look that fails does not fail the turn.
 */
import { randomUUID } from "node:crypto";
import { promptText } from "#lib/prompt-text.ts";
import type { AdvisorNote } from "#shared/events/messages.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { RoleDescriptor } from "../../run-payload.ts";
import { AddedPrompts } from "../agents/added-prompts.ts";
import { WorkLog } from "../agents/work-log.ts";
import type { Turn } from "../driver.ts";
import { driverOf } from "../drivers.ts";
import { recordedAnswer } from "../recorded-answer.ts";
import { RunningWork } from "../running-work.ts";
import { NO_STEERING } from "../steering.ts";
import type { ToolRun } from "../tool-run.ts";
import { toolsFor } from "../tools/tools-for.ts";
import { workerPayload } from "../workers/worker-model.ts";

/** After so many results of the lead's tools the advisor looks again. */
const LOOK_EVERY = 6;
/**
 * Counted in a row, since an answer sets the count back to 0. At the third no further look starts
 * in this turn.
 */
const MAX_FAILURES = 3;
/** How much it reads of the lead's latest work, and of a single result. */
const LONGEST_LOG = 80_000;
const LONGEST_RESULT = 3_000;
const MAX_LOOK_MS = 5 * 60_000;

/**
 * The keys are the words that the pattern in #tell accepts, and must stay in step with it.
 */
const SEVERITIES = { NIT: "nit", CONCERN: "concern", BLOCKER: "blocker" } as const;

const text = (name: string) => promptText(`agent-engines/engine/advisor/texts/${name}.md`);

export type AdvisorOptions = {
  descriptor: RoleDescriptor;
  run: ToolRun;
  turn: Turn;
  signal: AbortSignal;
  /** Hands the lead a note for its next step. */
  advise(text: string): void;
};

/** Another model that looks on while the lead works, and tells it what it overlooks. */
export class Advisor {
  readonly #options: AdvisorOptions;
  readonly #log = new WorkLog({ withWords: true, longestResult: LONGEST_RESULT, longest: LONGEST_LOG });
  /**
   * Each look starts without a history, so earlier notes are put into its prompt to remind it.
   */
  readonly #notes: string[] = [];
  #unseen = 0;
  #failures = 0;
  #isLooking = false;

  constructor(options: AdvisorOptions) {
    this.#options = options;
  }

  /** Takes in what the lead does, and looks at it now and then. */
  see(event: TarnEvent): void {
    this.#log.take(event);
    // Results inside a sub-agent's call are logged, but do not bring the next look closer.
    if (event.kind !== "tool.result" || event.data.parentCallId) return;
    this.#unseen++;
    // Results that arrive during a look still count. If eight come in meanwhile, the first one
    // after it starts the next look at once.
    if (this.#unseen >= LOOK_EVERY && !this.#isLooking && this.#failures < MAX_FAILURES) void this.#look();
  }

  async #look(): Promise<void> {
    const { descriptor, turn, signal } = this.#options;
    // This and the flag are set before the first await, so they hold before the lead's next event
    // is seen.
    this.#unseen = 0;
    this.#isLooking = true;
    const late = timeLimit(MAX_LOOK_MS);
    try {
      const answer = await this.#ask(AbortSignal.any([signal, late]));
      // An answer without a usable note is a success too.
      this.#failures = 0;
      this.#tell(answer);
    } catch (error) {
      // A run that was stopped says nothing about the advisor, so it is neither counted nor
      // logged.
      if (signal.aborted) return;
      this.#failures++;
      turn.log("The advisor did not answer.", error);
      if (this.#failures < MAX_FAILURES) return;
      const data = { reason: `turn-failed:${this.#failures}`, ts: Date.now(), engineId: descriptor.engineId };
      turn.emit({ kind: "advisor.unavailable", data });
    } finally {
      this.#isLooking = false;
    }
  }

  /** Has one turn of the advisor. Only one that may look into the code gets tools. */
  async #ask(signal: AbortSignal): Promise<string> {
    const { descriptor, run, turn } = this.#options;
    const { engineId, model, inspectCode } = descriptor;
    const payload = workerPayload(run.payload, descriptor, "explore");
    const driver = await driverOf({ payload, environment: run.environment, log: run.log });
    const role = "advisor";
    // Without tools a single question will do, and no turn has to be led.
    if (!inspectCode) {
      const question = { instructions: text("advisor"), prompt: this.#prompt() };
      const helper = { engineId, model, record: turn.record, role, signal } as const;
      return recordedAnswer(helper, question.prompt, () => driver.answer(question, signal));
    }
    // Disposed of on every way out of this method, also when the turn fails.
    await using ending = new AsyncDisposableStack();
    const end = await driver.lead(
      {
        ...turn,
        runId: randomUUID(),
        engineId,
        model,
        reasoning: undefined,
        systemPrompt: `${text("advisor")}\n\n${text("inspect")}`,
        promptCacheKey: undefined,
        history: [],
        prompt: { text: this.#prompt(), images: [] },
        tools: await toolsFor({ ...run, payload, work: new RunningWork(), ending }),
        mcpServers: {},
        resume: undefined,
        steering: NO_STEERING,
        // The advisor's own steps stay out of the lead's transcript, and out of the log it reads.
        emit() {},
        // Its model calls are still recorded, under its own model and role, which tells them from
        // the lead's.
        record: ({ payload, writeId }) =>
          turn.record({ kind: "modelCall", writeId, payload: { ...payload, engineId, model, role } }),
        remember() {},
      },
      signal,
    );
    // A failed turn comes back as a value. Throwing makes #look count it.
    if (end.kind === "error") throw new Error(end.data.message);
    const { outcome, error, finalMessage = "" } = end.data.result;
    if (outcome !== "done") throw new Error(error?.message ?? "It was interrupted.");
    return finalMessage;
  }

  #prompt(): string {
    const notes = this.#notes.length > 0 ? `\n\n# Your earlier notes\n\n${this.#notes.join("\n")}` : "";
    return (
      `# What the person asked\n\n${this.#options.turn.prompt.text}\n\n` +
      `# What the agent did so far\n\n${this.#log.text()}${notes}`
    );
  }

  #tell(answer: string): void {
    const { descriptor, turn, advise } = this.#options;
    // The verdict may start any line and be set in marks: "**CONCERN**: Run it." gives CONCERN and
    // "Run it." All that follows belongs to the note, further lines included.
    const [, word, note] = /^\W*(NIT|CONCERN|BLOCKER)\W*:\s*(.+)/ms.exec(answer.trim()) ?? [];
    if (!word || !note) return;
    const severity: AdvisorNote["severity"] = SEVERITIES[word as keyof typeof SEVERITIES];
    this.#notes.push(`${word}: ${note}`);
    const { model, provider } = descriptor;
    // This is the turn as it was before it was wrapped, so the note does not come back to see().
    turn.emit({
      kind: "advisor.note",
      data: { severity, text: note, ts: Date.now(), model, ...(provider && { provider }) },
    });
    advise(
      `[Note of your advisor, ${severity}] ${note}\n\n` +
        "Weigh it against what you know. The person's words come first, and they see the note too.",
    );
  }
}

/** Lets an advisor look on while the turn is led. */
export function withAdvisor(turn: Turn, options: Pick<AdvisorOptions, "descriptor" | "run" | "signal">): Turn {
  // The lead must get this steering, or notes never reach it. A note wakes nobody: it waits for
  // the next claim and then comes before the person's prompts.
  const steering = new AddedPrompts(turn.steering);
  const advisor = new Advisor({ ...options, turn, advise: (note) => steering.add(note) });
  return {
    ...turn,
    steering,
    emit(event) {
      turn.emit(event);
      advisor.see(event);
    },
  };
}
