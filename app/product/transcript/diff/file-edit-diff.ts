const CONTEXT = 3;

/** A unified diff of one hunk: what stands between the lines that both texts begin and end with. */
export function fileEditDiff(oldText: string, newText: string, path: string): string {
  const before = oldText.split("\n");
  const now = newText.split("\n");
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
  return [
    `--- a/${path}`,
    `+++ b/${path}`,
    `@@ -${from + 1},${around + removed.length} +${from + 1},${around + added.length} @@`,
    ...before.slice(from, head).map((line) => ` ${line}`),
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
    ...after.map((line) => ` ${line}`),
  ].join("\n");
}
