import type { ChangedFileRow } from "../model/changed-file-rows.ts";

export type ListedRow =
  { kind: "heading"; key: string; path: string; folded: boolean } | (ChangedFileRow & { kind: "file" });

const folderOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf("/")));

/**
 * The tree as a list without indentation: each folder that holds files itself is a heading with its whole path. The top has
 * none for itself, and an empty path below others.
 */
export function withHeadings(rows: readonly ChangedFileRow[], folded: ReadonlySet<string>): ListedRow[] {
  const listed: ListedRow[] = [];
  let heading = "";
  let repeats = 0;
  const isTopFolded = folded.has("") && rows.some(({ kind }) => kind === "directory");
  const addHeading = (path: string) => {
    heading = path;
    listed.push({ kind: "heading", key: `heading:${path}:${repeats++}`, path, folded: folded.has(path) });
  };
  for (const row of rows) {
    if (row.kind === "directory") {
      if (folded.has(row.path)) addHeading(row.path);
      continue;
    }
    const folder = folderOf(row.file.path);
    if (folder !== heading) addHeading(folder);
    if (folder !== "" || !isTopFolded) listed.push(row);
  }
  return listed;
}
