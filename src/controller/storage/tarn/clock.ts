export const DAY_MS = 24 * 60 * 60_000;

/** The time by which all of Tarn's stores tell what is due. Instants are ISO-8601 text. */
export class TarnClock {
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Now, or that many milliseconds later. */
  instant(offset = 0): string {
    return new Date(this.#now() + offset).toISOString();
  }

  /**
   * Where the last 24 hours begin, and up to where an instant counts as one of them. What lies further ahead comes from a
   * clock that has been set back since, and would count for as long as it was wrong.
   */
  lastDay(): [from: string, to: string] {
    return [this.instant(-DAY_MS), this.instant(DAY_MS)];
  }
}
