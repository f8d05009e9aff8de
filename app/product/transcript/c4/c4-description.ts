import type { MarkdownOrString } from "@likec4/core/types";

const HEADING = /^#{1,6}\s+/gm;
/** Signs on both sides of words. Those within a name, as in `order_items`, belong to it. */
const MARKED = /(?<![\w*`])(\*\*|__|[*_`])(?=\S)(.+?)(?<=\S)\1(?![\w*`])/g;

/** A description as one text without formatting. */
export function plainDescription(text: MarkdownOrString | null | undefined): string {
  const words = text?.txt ?? text?.md?.replace(HEADING, "").replace(MARKED, "$2") ?? "";
  return words.trim();
}
