/*
 * Splits an answer into its Markdown and the list of references that closes it. The last line that
 * reads as a References heading is where the list begins, and each line below it that isn't blank
 * goes through parseReference. One line that is no reference, or an empty list, leaves the whole
 * answer as a single Markdown block.
 */
import { detectWorkspaceFilePath } from "./workspace-file-path.ts";

/** What an answer rests on: a file of the workspace, perhaps with a line, or an address. */
export type ReferenceItem = { kind: "file"; text: string } | { kind: "link"; text: string; url: string };

export type TextBlock = { kind: "markdown"; content: string } | { kind: "references"; items: ReferenceItem[] };

const HEADING = /^(?:#{1,6}[ \t]+)?(?:\*\*)?References(?::\*\*|\*\*:|:|\*\*)?[ \t]*$/i;
const LIST_ITEM = /^[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+(.+?)[ \t]*$/;

/** Takes the list of references at the end of an answer apart from it. */
export function splitTrailingReferences(markdown: string): TextBlock[] {
  const whole: TextBlock[] = [{ kind: "markdown", content: markdown }];
  const lines = markdown.split(/\r?\n/);
  const heading = lines.findLastIndex((line) => HEADING.test(line));
  // Covers -1 for no heading and 0 for one on the first line; any other needs a blank line above
  // it.
  if (heading < 1 || lines[heading - 1]!.trim()) return whole;
  const items = lines
    .slice(heading + 1)
    .filter((line) => line.trim())
    .map(parseReference);
  if (items.length === 0 || !items.every((item) => item !== null)) return whole;
  const before = lines.slice(0, heading).join("\n").replace(/\n+$/, "");
  return [...(before ? [{ kind: "markdown" as const, content: before }] : []), { kind: "references", items }];
}

function parseReference(line: string): ReferenceItem | null {
  const [, written = ""] = LIST_ITEM.exec(line) ?? [];
  const [, label, target] = /^\[([^\]]+)\]\(([^()\s]+)\)$/.exec(written) ?? [];
  const text = (label ?? written).replace(/^`([^`]+)`$/, "$1").replace(/^<([^<>]+)>$/, "$1");
  // Without a link target, the item's own text may be the address.
  const url = target ?? text;
  if (/^(?:https?|tarn-local):\/\/\S+$/i.test(url) && URL.canParse(url)) return { kind: "link", text, url };
  // A label whose target is no accepted address gives null, even when the label looks like a path.
  return detectWorkspaceFilePath(text) && !target ? { kind: "file", text } : null;
}
