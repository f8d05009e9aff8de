/*
 * Keeps the open folders, open files and active file of a thread in localStorage. Reads and writes
 * go through one zod schema, which drops invalid parts instead of refusing the whole record. A
 * write merges the given part over what is stored, and a failing storage leaves the caller with an
 * empty state rather than an error.
 */
import { z } from "zod";
import { workspaceMutationPathSchema } from "#shared/workspace/paths.ts";

const MOST_FOLDERS = 200;
const MOST_FILES = 50;

const paths = (most: number) =>
  z.array(z.unknown()).transform((list) => {
    // An invalid path becomes an empty array, which flatMap drops, so one bad entry doesn't cost
    // the others.
    const valid = list.flatMap((path) => workspaceMutationPathSchema.safeParse(path).data ?? []);
    // Duplicates go before the cut, so they don't use up the limit.
    return [...new Set(valid)].slice(0, most);
  });
const record = z
  .object({
    expandedFolders: paths(MOST_FOLDERS).catch([]),
    openFiles: paths(MOST_FILES).catch([]),
    activeFile: z.string().nullable().catch(null),
  })
  .transform((saved) => ({
    ...saved,
    activeFile:
      saved.activeFile !== null && saved.openFiles.includes(saved.activeFile)
        ? saved.activeFile
        : (saved.openFiles.at(-1) ?? null),
  }));
/** The folders and files that a thread's view has open. */
export type SavedFiles = z.infer<typeof record>;

const NOTHING: SavedFiles = { expandedFolders: [], openFiles: [], activeFile: null };
const keyOf = (threadId: string) => `tarn-local:workspace-files:${threadId}`;

export function readSavedFiles(threadId: string): SavedFiles {
  try {
    // A missing key is parsed as null, which the object schema refuses, so it ends as NOTHING too.
    return record.safeParse(JSON.parse(localStorage.getItem(keyOf(threadId)) ?? "null")).data ?? NOTHING;
  } catch {
    return NOTHING;
  }
}

export function writeSavedFiles(threadId: string, part: Partial<SavedFiles>): void {
  try {
    // Parsing the merged whole applies the limits again and corrects the active file: if b is
    // active and the part leaves only a open, a becomes active.
    const saved = record.parse({ ...readSavedFiles(threadId), ...part });
    if (saved.expandedFolders.length + saved.openFiles.length === 0) localStorage.removeItem(keyOf(threadId));
    else localStorage.setItem(keyOf(threadId), JSON.stringify(saved));
  } catch {
    // The view works without it.
  }
}
