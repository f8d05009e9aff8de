import { createTwoFilesPatch } from "diff";
import { hunkBetween } from "../../../transcript/diff/file-edit-diff.ts";

const CONTEXT = 3;
/** With more changed lines than that the search for the smallest diff takes seconds, and its result is no easier to read. */
const MOST_EDITS = 4_000;
const DEV_NULL = "/dev/null";

type DiffOptions = { ignoreWhitespace?: boolean | undefined };

/** The diff of one file as Git writes it. Null stands for a file that is not there. */
export function buildUnifiedDiff(
  { path, oldPath }: { path: string; oldPath?: string | null | undefined },
  oldText: string | null,
  newText: string | null,
  { ignoreWhitespace = false }: DiffOptions = {},
): string {
  const old = oldPath ?? path;
  const header = [`diff --git a/${old} b/${path}`];
  if (oldText === null) header.push("new file mode 100644");
  else if (newText === null) header.push("deleted file mode 100644");
  else if (old !== path) header.push(`rename from ${old}`, `rename to ${path}`);

  const sides = { old: oldText === null ? DEV_NULL : `a/${old}`, new: newText === null ? DEV_NULL : `b/${path}` };
  const patch = linePatch(sides, oldText ?? "", newText ?? "", ignoreWhitespace === true);
  return `${[...header, ...patch].join("\n").replace(/\n+$/, "")}\n`;
}

function linePatch(sides: { old: string; new: string }, old: string, now: string, ignoreWhitespace: boolean): string[] {
  if (old === now) return [];
  const patch = createTwoFilesPatch(sides.old, sides.new, old, now, undefined, undefined, {
    context: CONTEXT,
    maxEditLength: MOST_EDITS,
    ...(ignoreWhitespace && { comparator: sameButForWhitespace() }),
  });
  const lines = patch?.split("\n") ?? [`--- ${sides.old}`, `+++ ${sides.new}`, ...oneHunk(old, now)];
  const start = lines.findIndex((line) => line.startsWith("--- "));
  return lines.some((line) => line.startsWith("@@")) ? lines.slice(start) : [];
}

/** Everything between the lines that both texts begin and end with, as one change. */
export const oneHunk = (old: string, now: string): string[] => hunkBetween(linesOf(old), linesOf(now));

/** What follows the last line break is no line. */
const linesOf = (text: string): string[] => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));

function sameButForWhitespace(): (one: string, other: string) => boolean {
  const bare = new Map<string, string>();
  const bareLine = (line: string) => {
    let text = bare.get(line);
    if (text === undefined) {
      text = line.replace(/\s+/g, "");
      bare.set(line, text);
    }
    return text;
  };
  return (one, other) => one === other || bareLine(one) === bareLine(other);
}
