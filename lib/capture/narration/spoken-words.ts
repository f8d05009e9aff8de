import { audioTagRanges } from "./script-text.ts";

/** When each character of a text was spoken, in seconds from the start of the audio. */
export type CharacterAlignment = { characters: string[]; startsSec: number[]; endsSec: number[] };
export type SpokenWord = { text: string; ms: number };

/** The alignment for audio from whose start so many seconds were cut. */
export function shiftAlignment(alignment: CharacterAlignment, seconds: number): CharacterAlignment {
  if (seconds === 0) return alignment;
  const earlier = (times: number[]) => times.map((time) => Math.max(0, time - seconds));
  return {
    characters: alignment.characters,
    startsSec: earlier(alignment.startsSec),
    endsSec: earlier(alignment.endsSec),
  };
}

/** When each word of a text begins: as its alignment tells, or else by its place in the text. */
export function spokenWords(text: string, durationMs: number, alignment?: CharacterAlignment): SpokenWord[] {
  const tags = audioTagRanges(text);
  const isInTag = (at: number) => tags.some(({ start, end }) => start <= at && at < end);
  const words = Array.from(text.matchAll(/\S+/g), ({ 0: word, index }) => ({ word, at: index })).filter(
    ({ word, at }) => !isInTag(at) && wordForm(word) !== "",
  );
  const aligned = alignedTimes(
    text,
    words.map(({ at }) => at),
    alignment,
  );
  if (aligned) return words.map(({ word }, index) => ({ text: word, ms: aligned[index]! }));

  /** How many characters before this place are spoken. */
  const spokenBefore = (at: number) =>
    at - tags.reduce((sum, { start, end }) => sum + Math.max(0, Math.min(end, at) - start), 0);
  const spoken = Math.max(1, spokenBefore(text.length));
  return words.map(({ word, at }) => ({ text: word, ms: Math.floor((durationMs * spokenBefore(at)) / spoken) }));
}

/** Null when the alignment is for another text, or makes no sense. */
function alignedTimes(text: string, places: number[], alignment?: CharacterAlignment): number[] | null {
  if (alignment?.characters.length !== text.length || alignment.startsSec.length !== text.length) return null;
  const times = places.map((at) => Math.max(0, Math.round(alignment.startsSec[at]! * 1_000)));
  const isInOrder = times.every((ms, index) => Number.isFinite(ms) && ms >= (times[index - 1] ?? 0));
  return isInOrder ? times : null;
}

/** Letters and numbers only, so that a dash on its own is no word. */
const wordForm = (word: string) =>
  word
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]/gu, "");
