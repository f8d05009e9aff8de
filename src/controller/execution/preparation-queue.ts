/**
 * Prepares runs one after another in each copy. The preparation of a run that was stopped goes on to its end, and no
 * later run may touch the copy before that.
 */
export class PreparationQueue {
  readonly #latest = new Map<string, Promise<void>>();

  /** Prepares once all that came before for this copy has settled, well or not. */
  run<Result>(copy: string, prepare: () => Promise<Result>): Promise<Result> {
    const prepared = (this.#latest.get(copy) ?? Promise.resolve()).then(prepare);
    const settled = prepared.then(
      () => {},
      () => {},
    );
    this.#latest.set(copy, settled);
    void settled.then(() => {
      if (this.#latest.get(copy) === settled) this.#latest.delete(copy);
    });
    return prepared;
  }
}
