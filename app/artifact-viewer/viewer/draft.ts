import type { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import { part } from "./page.ts";
import { reviewService } from "./review-service.ts";

const PAUSE_MS = 400;

/** Keeps what the person says until they send it. */
export class Draft {
  response: ArtifactResponse;
  #version: number;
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
    clearTimeout(this.#pause);
    this.#pause = setTimeout(() => this.#saveNow(), PAUSE_MS);
  }

  /** Saves at once what is not saved yet, for a page that is left. */
  leave(): void {
    this.#saveNow({ keepalive: true });
  }

  /** Ends with the last save under way. */
  async settled(): Promise<void> {
    clearTimeout(this.#pause);
    this.#pause = undefined;
    await this.#saving;
  }

  /** Feedback that was sent is no draft any more. */
  sent(): void {
    this.response = { answers: {}, comments: [], note: "" };
    this.#version = 0;
  }

  #saveNow(options?: { keepalive: boolean }): void {
    if (this.#pause === undefined) return;
    clearTimeout(this.#pause);
    this.#pause = undefined;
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
    }
  }
}
