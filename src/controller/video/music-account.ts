import { createHash } from "node:crypto";
import type { AskElevenLabs } from "#lib/capture/narration/elevenlabs.ts";
import type { AudioPurchase } from "#lib/video-kit/music.ts";
import type { PaidAudio } from "../storage/media/paid-audio.ts";

type Options = { audio: PaidAudio; folder: string; record(purchase: AudioPurchase): void };

/**
 * What one call for music or a song buys, one request after another. The same call goes on from there after it broke
 * off, and buys anew after it was answered.
 */
export class MusicAccount {
  readonly #options: Options;
  /** Of the last request. */
  #outcome: "bought" | "kept" | "failed" = "failed";
  #isKeeping = true;

  constructor(options: Options) {
    this.#options = options;
  }

  /** The service, asked only for what is not kept yet. */
  before(ask: AskElevenLabs): AskElevenLabs {
    const { audio, folder } = this.#options;
    return async (path, body, signal) => {
      this.#outcome = "failed";
      // A call asks each path for one thing: a song comes from whichever model gives it first.
      const key = `${folder}/${createHash("sha256").update(path).digest("hex")}`;
      const kept = await audio.read(key);
      if (kept) {
        this.#outcome = "kept";
        return { ok: true, status: 200, body: kept };
      }
      const answer = await ask(path, body, signal);
      if (answer.ok && answer.body.length > 0) {
        this.#outcome = "bought";
        // The stems of a song that is not kept would be those of another one later.
        this.#isKeeping &&= await audio.keep(key, answer.body);
      }
      return answer;
    };
  }

  /** Books what the last request bought. */
  record(purchase: AudioPurchase): void {
    if (this.#outcome === "bought") this.#options.record(purchase);
  }

  /** The agent has what it asked for, or has heard of all that can be had. */
  async settle(): Promise<void> {
    if (this.#outcome !== "failed") await this.#options.audio.forget(this.#options.folder);
  }
}
