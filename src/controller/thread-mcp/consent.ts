import { isDeepStrictEqual } from "node:util";
import type { QuestionAsk } from "#shared/events/asks.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Runs } from "../storage/runs/runs.ts";

/** A change that reaches further than the agent's own thread. */
export type Wish = {
  prompt: string;
  /** The two answers that the window offers. */
  yes: string;
  no: string;
  /** What the first one would change, as Markdown. */
  changes: string;
};

/** What the agent is told instead, with the question that its engine puts to the person. */
export type NoConsent = { question?: Omit<QuestionAsk, "token">; note: string };

export type ConsentOptions = {
  runs: Pick<Runs, "questions">;
  /** What the run's engine was answered, also when it has not told so yet. */
  answered?: ((run: Run, token: string) => string | null) | undefined;
};

/**
 * Lets agents do what the person allowed in the window. That an agent says so proves nothing: the run must have asked
 * exactly this question, and the person must have said yes to it.
 */
export class Consent {
  readonly #options: ConsentOptions;

  constructor(options: ConsentOptions) {
    this.#options = options;
  }

  /** Null when the person has agreed. */
  missing(run: Run, { prompt, yes, no, changes }: Wish): NoConsent | null {
    const { answered, runs } = this.#options;
    const agreeing = { label: yes, description: "Choose this to see what it changes.", preview: changes };
    const question = { prompt, questions: [{ question: prompt, options: [agreeing, { label: no }] }] };
    const answers = runs.questions(run.id).flatMap(({ ask: { token, ...asked }, answer }) => {
      if (!isDeepStrictEqual(asked, question)) return [];
      return answer ?? answered?.(run, token) ?? [];
    });
    const last = answers.at(-1);
    // What the person wrote besides stands below their choice.
    if (last?.split("\n")[0] === yes) return null;
    if (last !== undefined)
      return { note: `Nothing was changed. The answer to the question was: “${last}” Do not ask for it again.` };
    return {
      question,
      note: "Nothing was changed: the person has to agree in the window first, and nobody could be asked now. Leave it for later, and say in your answer that they can still decide it.",
    };
  }
}
