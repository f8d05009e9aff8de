import { splitTrailingReferences } from "./references.ts";

const FENCE_START = /(?:^|\n)[ \t>]*(?:`{3}|~{3})[^`\n]*$/;
const FENCE_END = /\n[ \t>]*(?:`{3,}|~{3,})\s*$/;

/** Whether the text ends with a complete fence. */
export const endsWithFence = (text: string): boolean => FENCE_END.test(text);

/** Leaves out the end of a growing text of which the next letters would make something else. */
export function withoutHalfWritten(text: string): string {
  if (endsWithFence(text)) return text;
  // What a fence holds is known once its first line is complete.
  const known = text.replace(FENCE_START, "");
  if (known.length < text.length) return known;

  const lastLine = text.trimEnd().lastIndexOf("\n") + 1;
  const words = text.slice(lastLine).replace(/[#*:\s]+/g, "");
  if (/\n\s*\n$/.test(text.slice(0, lastLine)) && "references".startsWith(words.toLowerCase())) {
    return text.slice(0, lastLine);
  }
  if (!/\n[ \t#*]*references[:*]*[ \t]*\n/i.test(text)) return text;
  // The list of references stands apart from the text, and grows by whole lines.
  const complete = text.slice(0, text.lastIndexOf("\n") + 1);
  if (!/^\s*(?:[-*+]|\d{1,9}(?:[.)]|$)|$)/.test(text.slice(complete.length))) return text;
  const endsWithReferences = (end: string) => splitTrailingReferences(complete + end).at(-1)!.kind === "references";
  if (!endsWithReferences("- `a.ts`\n")) return text;
  return endsWithReferences("") ? complete : complete.replace(/[^\n]+\s*$/, "");
}
