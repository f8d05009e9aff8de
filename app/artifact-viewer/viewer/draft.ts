import type { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import { part } from "./page.ts";
import { isPassing, reviewService } from "./review-service.ts";

const PAUSE_MS = 400;
const TRY_AGAIN_MS = 2_000;

/** Keeps what the person says until they send it. */
export class Draft {
  response: ArtifactResponse;
  #version: number;
  #isSaved = true;
  #pause: ReturnType<typeof setTimeout> | undefined;
  /** Saves follow each other: each needs the version that the one before it made. */
  #saving: Promise<void> = Promise.resolve();

  constructor({ response, version }: { response: ArtifactResponse; version: number }) {
    this.response = response;
    this.#version = version;
  }

  /** Saves a change as soon as the person pauses. */
  changed(): void {
    part("saved").textContent = "";
    this.#isSaved = false;
    this.#saveAfter(PAUSE_MS);
  }

  /** Saves at once what is not saved yet, for a page that is left. */
  leave(): void {
    this.#saveNow({ keepalive: true });
  }

  /** Ends with the last save under way. */
  async settled(): Promise<void> {
    clearTimeout(this.#pause);
    await this.#saving;
    // One that failed would be tried again.
    clearTimeout(this.#pause);
  }

  /** Answers still hold once they were sent. What else was said is no draft any more. */
  sent(): void {
    this.response = { answers: this.response.answers, comments: [], note: "" };
    this.#version = 0;
    this.#isSaved = true;
  }

  #saveAfter(ms: number): void {
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => this.#saveNow(), ms);
  }

  #saveNow(options?: { keepalive: boolean }): void {
    clearTimeout(this.#pause);
    if (this.#isSaved) return;
    this.#isSaved = true;
    this.#saving = this.#saving.then(() => this.#save(options));
  }

  async #save(options?: { keepalive: boolean }): Promise<void> {
    const saved = part("saved");
    try {
      const { version } = await reviewService.saveDraft(this.#version, this.response, options);
      this.#version = version;
      saved.textContent = "Draft saved";
    } catch (error) {
      saved.textContent = (error as Error).message;
      this.#isSaved = false;
      if (isPassing(error)) this.#saveAfter(TRY_AGAIN_MS);
    }
  }
}
