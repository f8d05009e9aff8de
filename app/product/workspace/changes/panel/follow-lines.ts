/** Where a line of a text stands after the text was edited. A line that was rewritten stays at its place in the edit. */
export function followLine(before: readonly string[], now: readonly string[], line: number): number {
  const shorter = Math.min(before.length, now.length);
  let head = 0;
  while (head < shorter && before[head] === now[head]) head++;
  if (line < head) return line;
  let tail = 0;
  while (tail < shorter - head && before.at(-1 - tail) === now.at(-1 - tail)) tail++;
  if (line >= before.length - tail) return line + now.length - before.length;
  // The edit may have moved it: the same text nearby is most likely the same line.
  const text = before[line];
  const end = now.length - tail;
  for (let distance = 0; distance < end - head; distance++) {
    for (const at of [line + distance, line - distance]) if (at >= head && at < end && now[at] === text) return at;
  }
  return Math.max(0, Math.min(line, end - 1));
}
