/** The commands and workers of a run. The person may let those go on in the background that the model waits for. */
export class RunningWork {
  readonly #works = new Set<Promise<unknown>>();
  readonly #moves = new Map<Promise<unknown>, () => void>();

  /** Registers work until it settles. With `move`, which lets the model go on without it, the model waits for it. */
  add(work: Promise<unknown>, move?: () => void): void {
    this.#works.add(work);
    if (move) this.#moves.set(work, move);
    const end = () => {
      this.#works.delete(work);
      this.#moves.delete(work);
    };
    work.then(end, end);
  }

  /** Lets everything go on in the background, and tells how much that was. */
  moveToBackground(): number {
    const moves = [...this.#moves.values()];
    this.#moves.clear();
    for (const move of moves) move();
    return moves.length;
  }

  /** Completes once nothing runs any more. */
  async settled(): Promise<void> {
    while (this.#works.size > 0) await Promise.allSettled(this.#works);
  }
}
