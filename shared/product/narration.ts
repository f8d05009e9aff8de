import { z } from "zod";

export const NARRATION_VOICES = ["natural", "calm", "warm", "deep", "bright"] as const;
export type NarrationVoice = (typeof NARRATION_VOICES)[number];

export const NARRATION_TONES = ["product-demo", "concise", "instructional", "promotional"] as const;
export const narrationToneSchema = z.enum(NARRATION_TONES);
export type NarrationTone = z.infer<typeof narrationToneSchema>;

export const DEFAULT_NARRATION_VOICE = "natural" satisfies NarrationVoice;
export const DEFAULT_NARRATION_TONE = "product-demo" satisfies NarrationTone;
export const DEFAULT_NARRATION_ENABLED = true;

/** A voice as a setting holds it: one that was retired reads as unset and spoils nothing beside it. */
export const narrationVoiceSettingSchema = z.enum(NARRATION_VOICES).nullish().catch(null);

export function normalizeNarrationVoice(value: unknown): NarrationVoice | null | undefined {
  return narrationVoiceSettingSchema.parse(value);
}
