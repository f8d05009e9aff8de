import type { NarrationVoice } from "#shared/product/narration.ts";
import type { CharacterAlignment } from "./spoken-words.ts";

export type SpeechRequest = {
  /** The service's own name for the model. */
  model: string;
  text: string;
  voice: NarrationVoice;
  speed?: number;
  signal: AbortSignal;
};

export type Speech = {
  wav: Buffer;
  /** How many characters were sent, by which speech is paid for. */
  characters: number;
  alignment?: CharacterAlignment | undefined;
};

export type SpeechProvider = { id: string; speak(request: SpeechRequest): Promise<Speech> };

/** The key, its rights or its quota. */
const ACCOUNT_STATUSES = [401, 402, 403, 429];
const DETAIL_MAX = 300;

/** A speech service's refusal. */
export class SpeechProviderError extends Error {
  override readonly name = "SpeechProviderError";
  readonly provider: string;
  readonly status: number;

  constructor(provider: string, status: number, message: string) {
    super(message);
    this.provider = provider;
    this.status = status;
  }

  static answered(provider: string, status: number, body: string): SpeechProviderError {
    const detail = body.trim().slice(0, DETAIL_MAX);
    return new SpeechProviderError(provider, status, `${provider} tts ${status}${detail && `: ${detail}`}`);
  }

  /** The next request would be refused as well. */
  get accountLevel(): boolean {
    return ACCOUNT_STATUSES.includes(this.status);
  }
}
