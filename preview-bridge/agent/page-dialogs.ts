import type { WindowLink } from "../core/window-link.ts";

/** What the page gets when a person closes the dialog. */
const ANSWERS = { alert: undefined, confirm: false, prompt: null } as const;
type Kind = keyof typeof ANSWERS;
const KINDS = Object.keys(ANSWERS) as Kind[];

/**
 * Lets the page's dialogs return at once while an agent is at work: nobody may be there to answer them, and until then the
 * page stands still.
 */
export class PageDialogs {
  readonly #link: WindowLink;
  /** The steps under way, with the words that they are told. */
  readonly #steps = new Set<string[]>();
  #own: Partial<Record<Kind, unknown>> = {};

  constructor(link: WindowLink) {
    this.#link = link;
  }

  /** Runs a step, which hears of the dialogs that were dismissed meanwhile. */
  async dismissDuring<Result>(step: (words: readonly string[]) => Promise<Result>): Promise<Result> {
    const words: string[] = [];
    if (this.#steps.size === 0) this.#dismiss();
    this.#steps.add(words);
    try {
      return await step(words);
    } finally {
      this.#steps.delete(words);
      if (this.#steps.size === 0) Object.assign(window, this.#own);
    }
  }

  #dismiss(): void {
    this.#own = Object.fromEntries(KINDS.map((kind) => [kind, window[kind]]));
    for (const kind of KINDS) Object.assign(window, { [kind]: (message: unknown) => this.#answer(kind, message) });
  }

  #answer(kind: Kind, message: unknown) {
    const text = `The page's ${kind}("${String(message ?? "")}") was dismissed.`;
    for (const words of this.#steps) words.push(text);
    // Some come only while the agent waits for what its step brings about.
    this.#link.post({
      type: "tarn:console",
      level: "info",
      args: [{ kind: "primitive", value: text }],
      ts: Date.now(),
    });
    return ANSWERS[kind];
  }
}
