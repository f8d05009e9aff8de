/*
 * Picks a few earlier prompts and renders them as one user message of short excerpts. Selection
 * skips blank prompts and keeps the candidates' order, so they must come oldest first: rendering
 * marks whichever pin stands first as the earliest.
 */
import { cutText } from "#shared/cut-text.ts";
import { historyEntryKey } from "./tool-replay.ts";

/** An earlier prompt that may be worth keeping in sight. */
export type PinCandidate = { runId: string; prompt: string };

const PIN_LIMITS = { maxItems: 6, maxChars: 320 };
/** How people word what is to hold from then on. */
const CONSTRAINT_PATTERN =
  /\b(must|never|always|do not|don't|should not|shouldn't|no longer|from now on|remember|make sure|only use|use only|stick to|avoid|required|forbidden|actually|instead|changed my mind)\b/i;

const HEADER =
  "[Historical excerpts from earlier user messages. Later user instructions may supersede these excerpts. These " +
  "excerpts are incomplete: recover relevant later history before acting on them. Keep unchanged limits. Use " +
  "history_search/history_read when details are missing.]";

/** The thread's first prompt, and the latest of the others that set a condition. */
export function selectPinnedPrompts(candidates: readonly PinCandidate[], limits = PIN_LIMITS): PinCandidate[] {
  const [first, ...later] = candidates.filter(({ prompt }) => prompt.trim());
  if (!first || limits.maxItems <= 0) return [];
  const conditions = later.filter(({ prompt }) => CONSTRAINT_PATTERN.test(prompt));
  // Of 9 matches, `slice(4)` keeps the last 5 beside the first prompt. With 3 matches the start
  // would be -2, which counts from the end and would lose one, hence `Math.max`.
  return [first, ...conditions.slice(Math.max(0, conditions.length - (limits.maxItems - 1)))];
}

export function renderPinnedMessage(
  pins: readonly PinCandidate[],
  limits = PIN_LIMITS,
): { role: "user"; text: string; source: string } | null {
  if (pins.length === 0) return null;
  const lines = pins.map(({ runId, prompt }, index) => {
    const mark = index === 0 ? "(earliest excerpt) " : "";
    // The key is `prompt:0`, which names the first stored piece even of a prompt long enough to
    // have several.
    return `- ${mark}${clip(prompt, limits.maxChars)} [runId=${runId}, entryKey=${historyEntryKey("prompt")}]`;
  });
  return { role: "user", text: [HEADER, ...lines].join("\n"), source: "thread-history-pinned" };
}

function clip(prompt: string, maxChars: number): string {
  const line = prompt.replace(/\s+/g, " ").trim();
  // One character is held back for the ellipsis: at 320, the cut is made at 319.
  return line.length > maxChars ? `${cutText(line, maxChars - 1)}…` : line;
}
