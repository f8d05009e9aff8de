import { readAnswers } from "#lib/desktop-agent/answers-file.ts";
import type { EngineAnswer } from "#lib/desktop-agent/engine-exchange.ts";
import { Emitter } from "#shared/emitter.ts";

const LOOK_EVERY_MS = 250;

/** What the controller tells a running engine, each under a token: the answer to a question, or that a prompt waits. */
export class Answers implements Disposable {
  readonly #path: string;
  readonly #known = new Set<string>();
  readonly #arrived = new Emitter<[token: string, answer: EngineAnswer]>();
  readonly #timer: NodeJS.Timeout;

  constructor(path: string) {
    this.#path = path;
    this.#timer = setInterval(() => this.look(), LOOK_EVERY_MS);
  }

  /** Hears of every answer once. Gives the function that ends that. */
  on(listener: (token: string, answer: EngineAnswer) => void): () => void {
    return this.#arrived.on(listener);
  }

  /** Tells of what arrived, now rather than in a moment. */
  look(): void {
    for (const [token, answer] of Object.entries(readAnswers(this.#path))) {
      if (this.#known.has(token)) continue;
      this.#known.add(token);
      this.#arrived.tell(token, answer);
    }
  }

  [Symbol.dispose](): void {
    clearInterval(this.#timer);
  }
}
