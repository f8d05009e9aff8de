const CONTEXT = 3;

/** A unified diff of one hunk. */
export const fileEditDiff = (oldText: string, newText: string, path: string): string =>
  [`--- a/${path}`, `+++ b/${path}`, ...hunkBetween(oldText.split("\n"), newText.split("\n"))].join("\n");

/** All that stands between the lines with which both sides begin and end, as one change. */
export function hunkBetween(before: readonly string[], now: readonly string[]): string[] {
  const shorter = Math.min(before.length, now.length);
  let head = 0;
  while (head < shorter && before[head] === now[head]) head++;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === now.at(-1 - tail)) tail++;

  const from = Math.max(0, head - CONTEXT);
  const removed = before.slice(head, before.length - tail);
  const added = now.slice(head, now.length - tail);
  const after = before.slice(before.length - tail, before.length - tail + CONTEXT);
  const around = head - from + after.length;
  // A side without lines is numbered by the line before it.
  const range = (count: number) => `${count === 0 ? from : from + 1},${count}`;
  return [
    `@@ -${range(around + removed.length)} +${range(around + added.length)} @@`,
    ...before.slice(from, head).map((line) => ` ${line}`),
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
    ...after.map((line) => ` ${line}`),
  ];
}
