/** One load at a time, shared by its callers. A check that is asked for during a plain load follows it. */
export class CheckedLoad {
  readonly #load: (check: boolean) => Promise<void>;
  #current: { check: boolean; done: Promise<void> } | null = null;
  #next: Promise<void> | null = null;

  /** `load` tells its failures itself and never rejects. */
  constructor(load: (check: boolean) => Promise<void>) {
    this.#load = load;
  }

  get running(): Promise<void> | undefined {
    return this.#current?.done;
  }

  run(check: boolean): Promise<void> {
    if (!this.#current) return this.#begin(check);
    if (this.#current.check || !check) return this.#current.done;
    this.#next ??= this.#current.done.then(() => {
      this.#next = null;
      return this.run(true);
    });
    return this.#next;
  }

  #begin(check: boolean): Promise<void> {
    const done = this.#load(check).finally(() => {
      this.#current = null;
    });
    this.#current = { check, done };
    return done;
  }
}
