/** Wakes those who wait for news. */
export class WakeUp {
  #next = Promise.withResolvers<void>();

  /** Settles at the next wake. Take it before you look for news, so that none slips in between. */
  get next(): Promise<void> {
    return this.#next.promise;
  }

  wake(): void {
    const { resolve } = this.#next;
    this.#next = Promise.withResolvers();
    resolve();
  }
}
