/** As long as a browser takes what a page does for an answer to the person's input. */
export const INPUT_VALID_MS = 5_000;

/** Each click and key of the person lets the page ask for one thing soon after. */
export class InputPass {
  #until = 0;
  #taken = Number.NEGATIVE_INFINITY;

  renew(): void {
    this.#until = performance.now() + INPUT_VALID_MS;
  }

  /** Whether there was input that nothing was asked for yet. */
  take(): boolean {
    const valid = performance.now() < this.#until;
    this.#until = 0;
    if (valid) this.#taken = performance.now();
    return valid;
  }

  /**
   * The same for a press that only the page heard of, such as that of VoiceOver. The page noted those that main saw as
   * well, so none of these may have been taken as long as it would still tell of it.
   */
  async takeUnseen(takePress: () => Promise<boolean>): Promise<boolean> {
    const isOver = () => performance.now() - this.#taken > INPUT_VALID_MS;
    return isOver() && (await takePress()) && isOver();
  }
}
