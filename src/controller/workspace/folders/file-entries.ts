import { join } from "node:path";
import type { FileEntry } from "#ipc/workspace.ts";
import { WORKSPACE_PATH_MAX } from "#shared/workspace/paths.ts";
import { lstatIfPresent, mapConcurrent } from "../../base/paths.ts";
import type { WalkedEntry } from "./walk.ts";

/** Whether a window can show and name the entry. */
export function isListable({ path, kind }: WalkedEntry): boolean {
  return kind !== "special" && path.length <= WORKSPACE_PATH_MAX;
}

/** The entries as a window gets them, the files with their size. */
export function fileEntries(root: string, entries: readonly WalkedEntry[]): Promise<FileEntry[]> {
  return mapConcurrent(entries, 16, async ({ path, kind }) => {
    const found = kind === "file" ? await lstatIfPresent(join(root, path)) : null;
    const name = path.slice(path.lastIndexOf("/") + 1);
    return { path, name, kind: kind as FileEntry["kind"], ...(found?.isFile() && { size: found.size }) };
  });
}
