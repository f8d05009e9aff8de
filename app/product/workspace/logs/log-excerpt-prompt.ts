import { fenced } from "../fenced.ts";

const MOST_CHARACTERS = 16_000;

type LogExcerpt = {
  label: string;
  status?: string | undefined;
  text: string;
  /** The person selected these lines. */
  selection: boolean;
};

/** What a question about a log tells of it: its end, when it is long. */
export function logExcerptPrompt({ label, status, text, selection }: LogExcerpt): string {
  const whole = text.trimEnd();
  const isCut = whole.length > MOST_CHARACTERS;
  const end = whole.slice(-MOST_CHARACTERS);
  const kept = isCut ? end.slice(end.indexOf("\n") + 1) : whole;
  const kind = selection ? "Selected lines" : isCut ? `Last ${kept.split("\n").length} lines` : "Full log";
  return [`# Log: ${label}${status ? ` (${status})` : ""}`, "", `${kind}:`, "", fenced(kept, "text")].join("\n");
}
