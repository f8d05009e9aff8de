/*
 * Answers a GET for a voice's sample with WAV bytes, whole or in part. A path that names no voice
 * gives null before the method is looked at, so a POST elsewhere is not refused here.
 */
import type { Log } from "#lib/log.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import { voiceOfSamplePath } from "#shared/product/narration.ts";
import { methodNotAllowed } from "./plain-answers.ts";
import { rangeOfBytes } from "./range-response.ts";

export interface VoiceSampleApi {
  voiceSample(voice: NarrationVoice): Promise<Uint8Array<ArrayBuffer>>;
}

/** How the voices sound that speak in videos. */
export async function serveVoiceSample(
  request: Request,
  url: URL,
  { api, log }: { api: VoiceSampleApi | null; log: Log },
): Promise<Response | null> {
  const voice = voiceOfSamplePath(url.pathname);
  if (!voice) return null;
  if (request.method !== "GET") return methodNotAllowed();
  try {
    const sample = await api?.voiceSample(voice);
    if (sample)
      return rangeOfBytes(request.headers.get("range"), sample, {
        "content-type": "audio/wav",
        "cache-control": "no-store",
      });
  } catch (error) {
    log("Could not give the sample of a voice.", error);
  }
  // An absent api, a missing sample and a failed call all end here; only the failure is logged.
  return new Response("No sample", { status: 503 });
}
