export type DiffRow =
  | { kind: "same" | "added"; number: number; text: string; mark?: Span | undefined }
  | { kind: "removed"; number: number; text: string; mark?: Span | undefined }
  /** Lines that the diff leaves out. */
  | { kind: "gap"; count: number | null };

/** What changed within a line, as offsets. */
export type Span = readonly [start: number, end: number];

const HUNK = /^@@ -(\d+)(?:,\d+)? \+(\d+)(?:,\d+)? @@/;

/** The lines of one file's unified diff, with their numbers. A hunk without numbers goes on where the last one ended. */
export function diffRows(diff: string): DiffRow[] {
  const rows: DiffRow[] = [];
  let before = 1;
  let now = 1;
  let inHunk = false;
  for (const line of diff.replace(/\n$/, "").split("\n")) {
    if (line.startsWith("@@")) {
      const [, oldStart, newStart] = HUNK.exec(line) ?? [];
      const left = newStart === undefined ? null : Number(newStart) - now;
      if (inHunk ? left !== 0 : left !== null && left > 0) rows.push({ kind: "gap", count: left });
      if (oldStart !== undefined) before = Number(oldStart);
      if (newStart !== undefined) now = Number(newStart);
      inHunk = true;
    } else if (!inHunk || line.startsWith("\\")) {
      // What names the files, or remarks on a missing line break.
    } else if (line.startsWith("+")) {
      rows.push({ kind: "added", number: now++, text: line.slice(1) });
    } else if (line.startsWith("-")) {
      rows.push({ kind: "removed", number: before++, text: line.slice(1) });
    } else {
      rows.push({ kind: "same", number: now++, text: line.slice(1) });
      before++;
    }
  }
  markChanges(rows);
  return rows;
}

/** Marks what differs where as many lines were removed as were put in their place. */
function markChanges(rows: DiffRow[]): void {
  for (let start = 0; start < rows.length; start++) {
    if (rows[start]!.kind !== "removed") continue;
    const firstAdded = rows.findIndex((row, index) => index > start && row.kind !== "removed");
    const count = (firstAdded < 0 ? rows.length : firstAdded) - start;
    const hasPartners = rows.slice(start + count, start + 2 * count).every(({ kind }) => kind === "added");
    const isPaired = hasPartners && rows[start + 2 * count]?.kind !== "added" && rows.length >= start + 2 * count;
    for (let index = start; isPaired && index < start + count; index++) pair(rows[index]!, rows[index + count]!);
    start += count - 1;
  }
}

function pair(removed: DiffRow, added: DiffRow): void {
  if (removed.kind !== "removed" || added.kind !== "added") return;
  const [one, other] = [removed.text, added.text];
  const shorter = Math.min(one.length, other.length);
  let head = 0;
  while (head < shorter && one[head] === other[head]) head++;
  let tail = 0;
  while (tail < shorter - head && one.at(-1 - tail) === other.at(-1 - tail)) tail++;
  // Lines with little in common were written anew.
  const common = one.slice(0, head).trim().length + one.slice(one.length - tail).trim().length;
  if (common * 3 < Math.max(one.trim().length, other.trim().length)) return;
  if (head < one.length - tail) removed.mark = [head, one.length - tail];
  if (head < other.length - tail) added.mark = [head, other.length - tail];
}

/** How many lines a diff adds and removes. */
export function countChanges(diff: string): { additions: number; deletions: number } {
  const rows = diffRows(diff);
  const count = (kind: DiffRow["kind"]) => rows.filter((row) => row.kind === kind).length;
  return { additions: count("added"), deletions: count("removed") };
}
