/** As long as a browser takes what a page does for an answer to the person's input. */
const VALID_MS = 5_000;

/** Each click and key of the person lets the page ask for one thing soon after. */
export class InputPass {
  #until = 0;
  #taken = Number.NEGATIVE_INFINITY;

  renew(): void {
    this.#until = performance.now() + VALID_MS;
  }

  /** Whether there was input that nothing was asked for yet. */
  take(): boolean {
    const valid = performance.now() < this.#until;
    this.#until = 0;
    if (valid) this.#taken = performance.now();
    return valid;
  }

  /**
   * The same for input that only the page heard of, such as that of VoiceOver. A page goes on telling of one input, so
   * nothing else may have been let through as long as that holds.
   */
  async takeUnseen(isPageActivated: () => Promise<boolean>): Promise<boolean> {
    const isOver = () => performance.now() - this.#taken > VALID_MS;
    if (!isOver() || !(await isPageActivated()) || !isOver()) return false;
    this.#taken = performance.now();
    return true;
  }
}
