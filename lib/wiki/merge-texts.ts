import { diffArrays } from "diff";

/** What stands in place of a stretch of the base. */
type Change = { start: number; end: number; by: readonly string[] };

/** Beyond it two texts have little in common, and comparing them takes for ever. */
const MAX_EDITS = 4_000;

export type MergedText = {
  text: string;
  /** Both had changed the same place. There it reads as in the first. */
  clashes: boolean;
};

/**
 * Brings together what two have made of one text, piece by piece; null when they differ too much. Changes that only touch
 * each other clash too, unless they are to stand side by side.
 */
export function mergeTexts(
  base: readonly string[],
  first: readonly string[],
  second: readonly string[],
  { sideBySide = false } = {},
): MergedText | null {
  const changes = [changesOf(base, first), changesOf(base, second)] as const;
  const [ours, theirs] = changes;
  if (!ours || !theirs) return null;

  const merged: string[] = [];
  let at = 0;
  let clashes = false;
  while (ours.length + theirs.length > 0) {
    const [lead] = isBefore(ours[0], theirs[0]) ? ours : theirs;
    const { start } = lead!;
    let { end } = lead!;
    const together: Change[][] = [[], []];
    for (let side = ours[0] === lead ? 0 : 1, seen = 0; seen < 2; side = 1 - side, seen++) {
      const waiting = changes[side]!;
      while (
        waiting[0] &&
        (waiting[0] === lead || waiting[0].start < end || (!sideBySide && waiting[0].start === end))
      ) {
        const change = waiting.shift()!;
        together[side]!.push(change);
        end = Math.max(end, change.end);
        seen = 0;
      }
    }
    const [mine, others] = together as [Change[], Change[]];
    const [one, other] = [mine, others].map((side) => applied(base, side, start, end).join(""));
    clashes ||= mine.length > 0 && others.length > 0 && one !== other;
    merged.push(...base.slice(at, start), (mine.length > 0 ? one : other)!);
    at = end;
  }
  merged.push(...base.slice(at));
  return { text: merged.join(""), clashes };
}

function isBefore(one: Change | undefined, other: Change | undefined): boolean {
  if (!one || !other) return Boolean(one);
  return one.start < other.start || (one.start === other.start && one.end <= other.end);
}

function changesOf(base: readonly string[], now: readonly string[]): Change[] | null {
  const parts = diffArrays([...base], [...now], { maxEditLength: MAX_EDITS });
  if (!parts) return null;
  const changes: Change[] = [];
  let at = 0;
  for (const { added, removed, value } of parts) {
    const last = changes.at(-1);
    if (added) {
      if (last?.end === at) last.by = [...last.by, ...value];
      else changes.push({ start: at, end: at, by: value });
      continue;
    }
    if (removed) {
      if (last?.end === at) last.end += value.length;
      else changes.push({ start: at, end: at + value.length, by: [] });
    }
    at += value.length;
  }
  return changes;
}

function applied(base: readonly string[], changes: readonly Change[], start: number, end: number): string[] {
  const result: string[] = [];
  let at = start;
  for (const change of changes) {
    result.push(...base.slice(at, change.start), ...change.by);
    at = change.end;
  }
  result.push(...base.slice(at, end));
  return result;
}

/** A text in its lines, each with its break. */
export const linesOf = (text: string): string[] => text.split(/(?<=\n)/);
