import type { FormData, Response } from "undici";
import { z } from "zod";
import { openWayOut } from "#lib/runtime/way-out.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import type { SpeechProvider } from "./speech-provider.ts";
import { SpeechProviderError } from "./speech-provider.ts";
import { buildWav, PCM_FORMAT } from "./wav.ts";

export const ELEVENLABS = "elevenlabs";
export const ELEVENLABS_URL = "https://api.elevenlabs.io";

/** The service's voice for each style. */
export const VOICES: Record<NarrationVoice, string> = {
  natural: "iP95p4xoKVk53GoZ742B",
  calm: "SAz9YHcvj6GT2YYXdXww",
  warm: "hpp4J3VqNfWAUOO0d1Us",
  deep: "nPczCjzI2devNBz1zQrb",
  bright: "TX3LPaxmHKxFdv7VOQHJ",
};

/** Speech models that perform audio tags, the first choice first. */
export const ELEVENLABS_MODELS = {
  v4turbo: { id: "eleven_v4_turbo", usdPerThousandCharacters: 0.069 },
  v4: { id: "eleven_v4", usdPerThousandCharacters: 0.1375 },
  v3: { id: "eleven_v3", usdPerThousandCharacters: 0.1375 },
};
export type SpeechModel = keyof typeof ELEVENLABS_MODELS;

const SPEED_RANGE = { slowest: 0.7, fastest: 1.2 };

/** A minute of speech takes 4 MB. */
const MAX_SPEECH_BYTES = 64 * 1_024 * 1_024;
/** The stems of the longest song take most of it. */
const MAX_ANSWER_BYTES = 256 * 1_024 * 1_024;

export type ElevenLabsAnswer = { ok: boolean; status: number; body: Buffer };
/** Posts a record as JSON, or a form with files. */
export type AskElevenLabs = (path: string, body: object | FormData, signal: AbortSignal) => Promise<ElevenLabsAnswer>;

/** The service with a key that goes nowhere else: a redirect fails. */
export function elevenlabs({ apiKey, baseUrl }: { apiKey: string; baseUrl: string }): AskElevenLabs {
  return async (path, body, signal) => {
    // Few ever have a video spoken, and the controller loads this file at each start.
    const { FormData, fetch } = await import("undici");
    const isForm = body instanceof FormData;
    try {
      const response = await fetch(baseUrl.replace(/\/+$/, "") + path, {
        method: "POST",
        headers: { "xi-api-key": apiKey, ...(!isForm && { "content-type": "application/json" }) },
        body: isForm ? body : JSON.stringify(body),
        redirect: "error",
        // A song takes minutes to compose, in which nothing is heard of it. The caller's signal ends a request.
        dispatcher: await openWayOut({ headersTimeout: 0, bodyTimeout: 0 }),
        signal,
      });
      return { ok: response.ok, status: response.status, body: await bytesOf(response) };
    } catch (error) {
      // The reason why it could not connect lies inside.
      throw error instanceof TypeError && error.cause instanceof Error ? error.cause : error;
    }
  };
}

async function bytesOf({ body }: Response): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    size += piece.length;
    if (size > MAX_ANSWER_BYTES) throw new Error("elevenlabs answered with too much");
    pieces.push(piece);
  }
  return Buffer.concat(pieces);
}

const numbers = z.array(z.number());
const speechSchema = z.object({
  audio_base64: z.string().nullish(),
  alignment: z
    .object({
      characters: z.array(z.string()),
      character_start_times_seconds: numbers,
      character_end_times_seconds: numbers,
    })
    .refine((given) => given.characters.length === given.character_start_times_seconds.length)
    .optional()
    // Without one the words' times are estimated.
    .catch(undefined),
});

export function elevenlabsSpeechProvider(ask: AskElevenLabs): SpeechProvider {
  return {
    id: ELEVENLABS,
    async speak({ model, text, voice, speed, signal }) {
      const { slowest, fastest } = SPEED_RANGE;
      const path = `/v1/text-to-speech/${encodeURIComponent(VOICES[voice])}/with-timestamps?output_format=pcm_24000`;
      const body = {
        text,
        model_id: model,
        // Otherwise what is spoken is not what the alignment counts.
        apply_text_normalization: "off",
        voice_settings: {
          stability: 0.5,
          similarity_boost: 0.75,
          ...(speed !== undefined && { speed: Math.min(fastest, Math.max(slowest, speed)) }),
        },
      };
      const answer = await ask(path, body, signal);
      if (!answer.ok) throw SpeechProviderError.answered(ELEVENLABS, answer.status, answer.body.toString());
      const fault = (message: string) =>
        new SpeechProviderError(ELEVENLABS, answer.status, `elevenlabs tts ${message}`);
      if (answer.body.length > MAX_SPEECH_BYTES) throw fault("returned too much audio");
      const { audio_base64: audio, alignment } = speechSchema.parse(JSON.parse(answer.body.toString()));
      if (!audio) throw fault("returned no audio");
      return {
        wav: buildWav(PCM_FORMAT, Buffer.from(audio, "base64")),
        characters: text.length,
        alignment: alignment && {
          characters: alignment.characters,
          startsSec: alignment.character_start_times_seconds,
          endsSec: alignment.character_end_times_seconds,
        },
      };
    },
  };
}
