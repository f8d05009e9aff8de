/** A direction to the voice, such as "[whispers]", with the space after it. It is performed and not spoken. */
const AUDIO_TAG = /\[\p{L}[\p{L} ,'’-]{0,58}\]\s*/gu;

/** Cuts a line into clauses that are told apart and spoken in one breath. */
const CLAUSE_SEPARATOR = "|";

export type TextRange = { start: number; end: number };

export function stripAudioTags(text: string): string {
  if (!text.includes("[")) return text;
  return text
    .replace(AUDIO_TAG, "")
    .replace(/[ \t]{2,}/g, " ")
    .trim();
}

export function audioTagRanges(text: string): TextRange[] {
  return Array.from(text.matchAll(AUDIO_TAG), ({ 0: tag, index }) => ({ start: index, end: index + tag.length }));
}

/** What is spoken of a line, and where each of its clauses begins in that. */
export function splitClauses(line: string): { text: string; starts: number[]; clauses: string[] } {
  const parts = line.split(CLAUSE_SEPARATOR).map((part) => part.trim());
  const spoken = parts.filter(Boolean);
  const clauses = spoken.length < 2 ? [line.trim()] : spoken;
  const starts: number[] = [];
  let at = 0;
  for (const clause of clauses) {
    starts.push(at);
    at += clause.length + 1;
  }
  return { text: clauses.join(" "), starts, clauses };
}
