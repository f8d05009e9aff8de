/** Work that the model waits for, which the person may let go on in the background, and work that is there already. */
export class ForegroundWork {
  readonly #moves = new Set<() => void>();
  readonly #background = new Set<Promise<unknown>>();

  /** Registers work that `move` lets go on without the model. Gives the function that ends that. */
  add(move: () => void): () => void {
    this.#moves.add(move);
    return () => void this.#moves.delete(move);
  }

  /** Registers work that the model no longer waits for. A run does not pause before it has ended. */
  addBackground(work: Promise<unknown>): void {
    this.#background.add(work);
    const end = () => void this.#background.delete(work);
    work.then(end, end);
  }

  /** Lets everything go on in the background, and tells how much that was. */
  moveAll(): number {
    const moves = [...this.#moves];
    this.#moves.clear();
    for (const move of moves) move();
    return moves.length;
  }

  /** Completes once nothing goes on in the background. */
  async settled(): Promise<void> {
    while (this.#background.size > 0) await Promise.allSettled(this.#background);
  }
}
