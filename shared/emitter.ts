/** Those who want to hear of one kind of event. */
export class Emitter<Event extends unknown[]> {
  readonly #listeners = new Set<{ listener: (...event: Event) => void }>();
  readonly #failed: (error: unknown) => void;

  /** `failed` takes what a listener throws, which reaches neither the other listeners nor who tells of the event. */
  constructor(failed: (error: unknown) => void = (error) => console.error(error)) {
    this.#failed = failed;
  }

  /** Adds a listener, and gives the function that removes it. */
  on(listener: (...event: Event) => void): () => void {
    const entry = { listener };
    this.#listeners.add(entry);
    return () => void this.#listeners.delete(entry);
  }

  /** Tells everybody who listens now, in the order in which they came. One that is removed meanwhile hears nothing. */
  tell(...event: Event): void {
    for (const entry of [...this.#listeners]) {
      if (!this.#listeners.has(entry)) continue;
      try {
        entry.listener(...event);
      } catch (error) {
        this.#failed(error);
      }
    }
  }

  get size(): number {
    return this.#listeners.size;
  }

  clear(): void {
    this.#listeners.clear();
  }
}
