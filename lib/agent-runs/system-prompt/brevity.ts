import type { Brevity } from "#shared/product/run-settings.ts";
import { asSeparateBlock } from "./separate-block.ts";
import { text } from "./texts.ts";

const NOTES: Partial<Record<Brevity, string>> = { terse: text("terse-note"), detailed: text("detailed-note") };
const TERSE_FINAL_ANSWER_NOTE = text("terse-final-answer-note");

export function brevityNote(level: Brevity): string | undefined {
  return NOTES[level];
}

/** What outranks everything before it about the final answer, so it stands at the end of the prompt. */
export function appendBrevityClosingNote(prompt: string, level: Brevity): string {
  return level === "terse" ? asSeparateBlock(prompt, `${prompt}\n\n${TERSE_FINAL_ANSWER_NOTE}`) : prompt;
}
