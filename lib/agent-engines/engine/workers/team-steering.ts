import { WakeUp } from "#shared/wake-up.ts";
import { AddedPrompts } from "../agents/added-prompts.ts";
import type { ClaimedPrompt, Steering } from "../steering.ts";

type TeamSteeringOptions = {
  /** Brings what the person says. */
  person: Steering;
  /** Whether workers are still at work whose reports the lead does not have. */
  expectsReports(): boolean;
  /** The lead has nothing to do until somebody reports, or goes on. */
  onWaiting(isWaiting: boolean): void;
};

/** Brings the lead the reports of workers that it did not wait for, and does not let it end without them. */
export class TeamSteering extends AddedPrompts {
  readonly #options: TeamSteeringOptions;
  readonly #news = new WakeUp();

  constructor(options: TeamSteeringOptions) {
    super(options.person);
    this.#options = options;
  }

  override add(text: string): void {
    super.add(text);
    this.#news.wake();
  }

  /** The run ends: nobody need wait for reports any longer. */
  end(): void {
    this.#news.wake();
  }

  async claimLast(): Promise<ClaimedPrompt[]> {
    const { expectsReports, onWaiting } = this.#options;
    let isWaiting = false;
    const stopListening = this.onWaiting(() => this.#news.wake());
    try {
      for (;;) {
        const news = this.#news.next;
        const prompts = await this.claim();
        if (prompts.length > 0 || !expectsReports()) return prompts;
        if (!isWaiting) onWaiting(true);
        isWaiting = true;
        await news;
      }
    } finally {
      stopListening();
      if (isWaiting) onWaiting(false);
    }
  }
}
