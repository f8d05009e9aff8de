import { join } from "node:path";
import type { WorkspaceListing } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { hiddenPath, isArtifactsPath, isGitData } from "#shared/workspace/reserved-paths.ts";
import { lstatIfPresent, safePath } from "../../base/paths.ts";
import { unlessRefused } from "../git/file-content.ts";
import { fileEntries, isListable } from "./file-entries.ts";
import { FirstInOrder } from "./first-in-order.ts";
import type { WalkedEntry } from "./walk.ts";
import { readFolder } from "./walk.ts";

/** The application's folder, shown only when the project has files of its own in it. */
const TARN_FOLDER = ".tarn";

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
  const entries = await fileEntries(root, shown.items);
  return { status: "ok", entries, truncated: shown.count > entries.length };
}

function inOrder(a: WalkedEntry, b: WalkedEntry): number {
  return Number(b.kind === "dir") - Number(a.kind === "dir") || compare(a.path, b.path);
}

function holdsShownEntries(root: string): boolean {
  for (const { name } of readFolder(join(root, TARN_FOLDER))) if (!hiddenPath(`${TARN_FOLDER}/${name}`)) return true;
  return false;
}
