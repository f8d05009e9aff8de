/*
 * Turns a flat list of changed files into the rows of a folder tree. The entries are sorted so
 * that what shares a folder stands together, then each file adds the folders not yet seen and its
 * own row, unless a folded folder hides it.
 */
import type { DiffFileEntry } from "./diff-file-entry.ts";

export type ChangedFileRow =
  | { kind: "directory"; key: string; path: string; label: string; depth: number }
  | { kind: "file"; key: string; label: string; depth: number; file: DiffFileEntry };

const segmentsOf = (path: string): string[] => path.split("/").filter(Boolean);
const order = (one: string, other: string): number => (one < other ? -1 : one > other ? 1 : 0);

/** The order of a tree: folders before files, each by name, whatever its case. */
export function compareTreePaths(one: string, other: string): number {
  const [left, right] = [segmentsOf(one), segmentsOf(other)];
  for (let depth = 0; depth < Math.min(left.length, right.length); depth++) {
    const [a, b] = [left[depth]!, right[depth]!];
    if (a === b) continue;
    // A segment is a folder unless it is the last of its path: of src/lib/x.go and src/a.go, lib
    // is a folder and a.go a file, so lib comes first.
    const [isFolder, isOtherFolder] = [depth < left.length - 1, depth < right.length - 1];
    if (isFolder !== isOtherFolder) return isFolder ? -1 : 1;
    // Names that differ only in case fall back to an exact comparison. Otherwise Src and src would
    // tie, and their files could mix.
    return order(a.toLowerCase(), b.toLowerCase()) || order(a, b);
  }
  // Reached only when one path begins with all of the other; the shorter comes first.
  return left.length - right.length;
}

/** The tree of the changed files, without what lies in a folded folder. */
export function buildChangedFileRows(entries: readonly DiffFileEntry[], folded: ReadonlySet<string>): ChangedFileRow[] {
  const rows: ChangedFileRow[] = [];
  const seen = new Set<string>();
  for (const file of entries.toSorted((one, other) => compareTreePaths(one.path, other.path))) {
    const segments = segmentsOf(file.path);
    const folders = segments.slice(0, -1);
    let isHidden = false;
    for (const [depth, label] of folders.entries()) {
      const path = folders.slice(0, depth + 1).join("/");
      // Added before the fold is checked, so a folded folder keeps its own row.
      if (!seen.has(path)) rows.push({ kind: "directory", key: `directory:${path}`, path, label, depth });
      seen.add(path);
      isHidden = folded.has(path);
      // Folders further down get no row either.
      if (isHidden) break;
    }
    if (!isHidden) {
      rows.push({ kind: "file", key: file.key, label: segments.at(-1) ?? file.path, depth: folders.length, file });
    }
  }
  return rows;
}
