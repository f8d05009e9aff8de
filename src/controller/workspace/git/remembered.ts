const MOST = 1_000;

/** Remembers what was worked out from commits alone, which never change. */
export class Remembered<Value> {
  readonly #known = new Map<string, Promise<Value>>();

  get(key: readonly string[], work: () => Promise<Value>): Promise<Value> {
    const name = key.join("\0");
    let value = this.#known.get(name);
    if (!value) {
      if (this.#known.size >= MOST) this.#known.clear();
      value = work();
      this.#known.set(name, value);
      value.catch(() => this.#known.delete(name));
    }
    return value;
  }
}
