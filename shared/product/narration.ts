import { z } from "zod";

export const NARRATION_VOICES = ["natural", "calm", "warm", "deep", "bright"] as const;
export type NarrationVoice = (typeof NARRATION_VOICES)[number];

const SAMPLES = "/api/voice-samples/";
/** Where the window app hears a voice. */
export const voiceSamplePath = (voice: NarrationVoice) => SAMPLES + voice;
/** The voice whose sample the path leads to, or null. */
export const voiceOfSamplePath = (path: string) =>
  NARRATION_VOICES.find((voice) => path === voiceSamplePath(voice)) ?? null;

const NARRATION_TONES = ["product-demo", "concise", "instructional", "promotional"] as const;
export const narrationToneSchema = z.enum(NARRATION_TONES);
export type NarrationTone = z.infer<typeof narrationToneSchema>;

export const DEFAULT_NARRATION_VOICE = "natural" satisfies NarrationVoice;
export const DEFAULT_NARRATION_TONE = "product-demo" satisfies NarrationTone;

/** A voice as a setting holds it: one that was retired reads as unset and spoils nothing beside it. */
export const narrationVoiceSettingSchema = z.enum(NARRATION_VOICES).nullish().catch(null);
