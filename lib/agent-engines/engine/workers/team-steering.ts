import type { ClaimedPrompt, Steering } from "../steering.ts";

type TeamSteeringOptions = {
  /** Brings what the person says. */
  person: Steering;
  /** Whether workers are still at work whose reports the lead does not have. */
  expectsReports(): boolean;
  /** The lead has nothing to do until somebody reports, or goes on. */
  onWaiting(isWaiting: boolean): void;
};

/** Brings the lead the reports of workers that it did not wait for, together with what the person says. */
export class TeamSteering implements Steering {
  readonly #options: TeamSteeringOptions;
  readonly #reports = new WeakSet<ClaimedPrompt>();
  readonly #waiting: ClaimedPrompt[] = [];
  #news = Promise.withResolvers<void>();

  constructor(options: TeamSteeringOptions) {
    this.#options = options;
  }

  report(text: string): void {
    const report = { runId: "", text, images: [] };
    this.#reports.add(report);
    this.#waiting.push(report);
    this.#news.resolve();
  }

  /** The run ends: whoever waits for reports need not wait any longer. */
  end(): void {
    this.#news.resolve();
  }

  async claim(): Promise<ClaimedPrompt[]> {
    return [...this.#waiting.splice(0), ...(await this.#options.person.claim())];
  }

  async claimLast(): Promise<ClaimedPrompt[]> {
    const { person, expectsReports, onWaiting } = this.#options;
    let isWaiting = false;
    const stopListening = person.onWaiting(() => this.#news.resolve());
    try {
      for (;;) {
        this.#news = Promise.withResolvers();
        const prompts = await this.claim();
        if (prompts.length > 0 || !expectsReports()) return prompts;
        if (!isWaiting) onWaiting(true);
        isWaiting = true;
        await this.#news.promise;
      }
    } finally {
      stopListening();
      if (isWaiting) onWaiting(false);
    }
  }

  onWaiting(listener: (isUrgent: boolean) => void): () => void {
    return this.#options.person.onWaiting(listener);
  }

  delivered(prompt: ClaimedPrompt): void {
    if (!this.#reports.has(prompt)) this.#options.person.delivered(prompt);
  }
}
