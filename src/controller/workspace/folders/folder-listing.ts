import { realpath } from "node:fs/promises";
import { join, relative } from "node:path";
import type { WorkspaceListing } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { hiddenPath, isArtifactsPath, isGitData } from "#shared/workspace/reserved-paths.ts";
import { contains, lstatIfPresent, mapConcurrent, safePath } from "../../base/paths.ts";
import { unlessRefused } from "../git/file-content.ts";
import { fileEntries, isListable } from "./file-entries.ts";
import { FirstInOrder } from "./first-in-order.ts";
import type { WalkedEntry } from "./walk.ts";
import { readFolder } from "./walk.ts";

/** The application's folder, shown only when the project has files of its own in it. */
const TARN_FOLDER = ".tarn";

const LINKS_AT_ONCE = 16;

const { compare } = new Intl.Collator();

/** Lists a folder of a workspace, by its path from the root. */
export async function listFolder(root: string, dirPath: string): Promise<WorkspaceListing> {
  const folder = dirPath === "" ? root : await unlessRefused(safePath(root, dirPath));
  // The folder of artifacts stands in no listing, but who asks for it by name finds its pages.
  const isHidden = isArtifactsPath(dirPath) ? isGitData : hiddenPath;
  if (!folder || isHidden(dirPath) || !(await lstatIfPresent(folder))?.isDirectory()) return { status: "not-found" };

  const slices = new TimeSlices();
  const shown = new FirstInOrder(WORKSPACE_LIST_LIMITS.folderEntries, inOrder);
  for (const { name, kind } of readFolder(folder)) {
    await slices.pause();
    const entry = { path: dirPath === "" ? name : `${dirPath}/${name}`, kind };
    if (!isListable(entry) || isHidden(entry.path)) continue;
    if (entry.path === TARN_FOLDER && kind === "dir" && !holdsShownEntries(folder)) continue;
    shown.add(entry);
  }
  const listed = await fileEntries(root, shown.items);
  const entries = await mapConcurrent(listed, LINKS_AT_ONCE, async (entry) => {
    const target = entry.kind === "symlink" ? await linkedFile(root, entry.path) : null;
    return target === null ? entry : { ...entry, target };
  });
  return { status: "ok", entries, truncated: shown.count > entries.length };
}

/** The visible file to which a link leads, wherever in the workspace. */
async function linkedFile(root: string, path: string): Promise<string | null> {
  try {
    const found = await realpath(join(root, path));
    const target = relative(root, found);
    return contains(root, found) && !hiddenPath(target) && (await lstatIfPresent(found))?.isFile() ? target : null;
  } catch {
    return null; // It leads nowhere, or in a circle.
  }
}

function inOrder(a: WalkedEntry, b: WalkedEntry): number {
  return Number(b.kind === "dir") - Number(a.kind === "dir") || compare(a.path, b.path);
}

function holdsShownEntries(root: string): boolean {
  for (const { name } of readFolder(join(root, TARN_FOLDER))) if (!hiddenPath(`${TARN_FOLDER}/${name}`)) return true;
  return false;
}
