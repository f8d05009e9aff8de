/** As long as a browser takes what a page does for an answer to the person's input. */
const VALID_MS = 5_000;

/** Each click and key of the person lets the page ask for one thing soon after. */
export class InputPass {
  #until = 0;

  renew(): void {
    this.#until = performance.now() + VALID_MS;
  }

  /** Whether there was input that nothing was asked for yet. */
  take(): boolean {
    const valid = performance.now() < this.#until;
    this.#until = 0;
    return valid;
  }
}
