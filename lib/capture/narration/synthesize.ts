import type { Log } from "#lib/log.ts";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { splitClauses } from "./script-text.ts";
import type { SpeechProvider } from "./speech-provider.ts";
import { SpeechProviderError } from "./speech-provider.ts";
import type { SpokenWord } from "./spoken-words.ts";
import { shiftAlignment, spokenWords } from "./spoken-words.ts";
import { buildWav, parseWav, trimSilence } from "./wav.ts";

const SPEECH_CONCURRENCY = 3;
const SPEECH_TIMEOUT_MS = 30_000;
const NARRATION_SPEED = 1;
const REASON_MAX = 300;
const REJECTION_MAX = 120;

export type ScriptLine = { index: number; text: string };
export type SpokenLine = { index: number; wav: Buffer; durationMs: number; words: SpokenWord[] };
/** The lines that were spoken, which may be fewer than there are, or why none can be used. */
export type Synthesis = ({ lines: SpokenLine[] } | { unavailable: string }) & {
  /** Why the first line is missing that is; empty when none is. */
  reason: string;
  /** Some lines are paid for, and the others are missing for a reason that has nothing to do with the model. */
  isCutOff: boolean;
};

type SynthesisRequest = {
  provider: SpeechProvider;
  model: string;
  voice: NarrationVoice;
  lines: readonly ScriptLine[];
  /** False once nobody waits for the result; then no further line is bought. */
  isWanted(): boolean;
  log: Log;
};

/** Has a script's lines spoken, a few at a time. */
export async function synthesizeWith(request: SynthesisRequest): Promise<Synthesis> {
  const { lines, isWanted, log } = request;
  let rejection: SpeechProviderError | undefined;
  let isLost = false;
  let reason = "";
  const spoken = await mapConcurrent(lines, SPEECH_CONCURRENCY, async (line) => {
    if (rejection || !isWanted()) return null;
    try {
      return await speakLine(request, line);
    } catch (error) {
      reason ||= (error as Error).message.slice(0, REASON_MAX);
      if (!(error instanceof SpeechProviderError)) isLost = true;
      // What is under way goes on: it is paid for.
      if (error instanceof SpeechProviderError && error.accountLevel) rejection ??= error;
      else if (!rejection) log(`narration line synthesis failed (line ${line.index + 1})`, error);
      return null;
    }
  });
  const usable = spoken.filter((line) => line !== null && line.durationMs > 0) as SpokenLine[];
  const isCutOff = usable.length > 0 && (isLost || rejection !== undefined);
  if (rejection) {
    log("speech provider rejected the account; no provider left", rejection);
    const rejected = rejection.message.slice(0, REJECTION_MAX);
    return { unavailable: `Every speech provider rejected the request (${rejected}).`, reason, isCutOff };
  }
  if (usable.length > 0) return { lines: usable, reason, isCutOff };
  return { unavailable: `Every narration line failed to synthesize${because(reason)}`, reason, isCutOff };
}

/** Ends a sentence with the reason, as far as one is known. */
export const because = (reason: string) => (reason ? `: ${reason}` : ".");

async function speakLine({ provider, model, voice }: SynthesisRequest, line: ScriptLine): Promise<SpokenLine> {
  const { text } = splitClauses(line.text);
  const signal = timeLimit(SPEECH_TIMEOUT_MS);
  const speech = await provider.speak({ model, text, voice, speed: NARRATION_SPEED, signal });
  const { format, pcm, durationMs, leadTrimmedMs } = trimSilence(parseWav(speech.wav));
  const alignment = speech.alignment && shiftAlignment(speech.alignment, leadTrimmedMs / 1_000);
  return {
    index: line.index,
    wav: buildWav(format, pcm),
    durationMs,
    words: spokenWords(text, durationMs, alignment),
  };
}
