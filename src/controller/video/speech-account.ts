import { createHash } from "node:crypto";
import { z } from "zod";
import type { SpeechModel } from "#lib/capture/narration/elevenlabs.ts";
import { ELEVENLABS_MODELS } from "#lib/capture/narration/elevenlabs.ts";
import type { Speech, SpeechProvider } from "#lib/capture/narration/speech-provider.ts";
import { parseWav } from "#lib/capture/narration/wav.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { PaidAudio } from "../storage/media/paid-audio.ts";
import type { VideoKeys } from "./video-keys.ts";

type Meter = {
  model: SpeechModel;
  /** Refuses what the person's budget does not allow. */
  beforePaidCall(engineId: string): void;
  record(call: object): void;
  keys: VideoKeys;
};

/** Books each call at once, also one whose narration comes to nothing. */
export function meteredSpeech(
  provider: SpeechProvider,
  { model, beforePaidCall, record, keys }: Meter,
): SpeechProvider {
  const { id: modelId, usdPerThousandCharacters } = ELEVENLABS_MODELS[model];
  const call = { kind: "speech", provider: provider.id, model: modelId };
  return {
    id: provider.id,
    async speak(request) {
      beforePaidCall(`api:${provider.id}/${modelId}`);
      let speech: Speech;
      try {
        speech = await provider.speak(request);
      } catch (error) {
        record({ ...call, credentialKind: "api-key", usageUnknown: true, status: "failed" });
        throw keys.error(error);
      }
      const { characters, wav } = speech;
      const cost = (characters / 1_000) * usdPerThousandCharacters;
      record({ ...call, characters, audioMs: lengthOf(wav), lines: 1, cost });
      return speech;
    },
  };
}

function lengthOf(wav: Buffer): number {
  try {
    return parseWav(wav).durationMs;
  } catch {
    // What can't be played was paid for all the same.
    return 0;
  }
}

const keptSchema = z.object({
  wav: z.base64().transform((text) => Buffer.from(text, "base64")),
  characters: z.number(),
  alignment: z
    .object({ characters: z.array(z.string()), startsSec: z.array(z.number()), endsSec: z.array(z.number()) })
    .optional(),
});

/** Keeps all that was spoken, so that the same words are paid for once, whatever became of the narration. */
export class SpeechShelf {
  readonly #audio: PaidAudio;
  readonly #queue = new KeyedQueue();

  constructor(audio: PaidAudio) {
    this.#audio = audio;
  }

  /** The provider, asked only for what is not in the folder yet. */
  before(provider: SpeechProvider, folder: string): SpeechProvider {
    return {
      id: provider.id,
      speak: (request) => {
        const { model, text, voice, speed } = request;
        const words = JSON.stringify([provider.id, model, voice, speed, text]);
        const key = `${folder}/${createHash("sha256").update(words).digest("hex")}.json`;
        return this.#queue.run(key, async () => {
          const kept = await this.#audio.read(key);
          if (kept) return keptSchema.parse(JSON.parse(kept.toString()));
          const speech = await provider.speak(request);
          await this.#audio.keep(key, Buffer.from(JSON.stringify({ ...speech, wav: speech.wav.toString("base64") })));
          return speech;
        });
      },
    };
  }
}
