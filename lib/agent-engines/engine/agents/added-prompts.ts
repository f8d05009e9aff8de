import type { ClaimedPrompt, Steering } from "../steering.ts";

/** Brings the model what the engine itself has to tell it, together with what the person says. */
export class AddedPrompts implements Steering {
  readonly #person: Steering;
  readonly #added = new WeakSet<ClaimedPrompt>();
  readonly #waiting: ClaimedPrompt[] = [];

  constructor(person: Steering) {
    this.#person = person;
  }

  add(text: string): void {
    const prompt = { runId: "", text, images: [] };
    this.#added.add(prompt);
    this.#waiting.push(prompt);
  }

  async claim(): Promise<ClaimedPrompt[]> {
    const prompts = await this.#person.claim();
    return [...this.#waiting.splice(0), ...prompts];
  }

  onWaiting(listener: (isUrgent: boolean) => void): () => void {
    return this.#person.onWaiting(listener);
  }

  delivered(prompt: ClaimedPrompt): void {
    if (!this.#added.has(prompt)) this.#person.delivered(prompt);
  }
}
