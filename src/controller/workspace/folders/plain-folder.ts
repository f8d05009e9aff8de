import { join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { isDependencyOrBuildFolder, isEnvFile, isGeneratedFolder } from "#shared/workspace/global-gitignore.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { isMissing } from "../../base/paths.ts";
import { unsupportedPath } from "../exclusions.ts";
import type { Skipped } from "../records.ts";
import { holdsRepository } from "./layout.ts";
import { readFolder } from "./walk.ts";

export type PlainFolder = {
  /** Ordinary files and symbolic links. */
  files: string[];
  directories: string[];
  /** What the rules keep out of copies; a folder stands for all that lies in it. */
  excluded: string[];
  /** The folders that are repositories of their own. */
  repositories: string[];
  skipped: Skipped[];
};

/** Lists all that lies in a folder without Git, links not followed. */
export async function listPlainFolder(root: string): Promise<PlainFolder> {
  const found: PlainFolder = { files: [], directories: [], excluded: [], repositories: [], skipped: [] };
  const skip = (path: string, reason: string) => void found.skipped.push({ path, reason });
  const slices = new TimeSlices();
  // Grows while it is gone through.
  const folders = [""];
  for (const folder of folders) {
    try {
      for (const { name, kind } of readFolder(join(root, folder))) {
        await slices.pause();
        const path = folder ? `${folder}/${name}` : name;
        const isExcludedByName = kind === "dir" ? isDependencyOrBuildFolder(name) : isEnvFile(name);
        const unsupported = unsupportedPath(path);
        // It may be the person's own all the same.
        if (isExcludedByName && kind === "dir" && !isGeneratedFolder(name))
          skip(path, "Build output often has that name.");
        if (isExcludedByName || hiddenPath(path)) found.excluded.push(path);
        else if (unsupported) found.skipped.push(unsupported);
        else if (kind === "special") skip(path, "It is no ordinary file.");
        else if (kind !== "dir") found.files.push(path);
        else if (holdsRepository(join(root, path))) found.repositories.push(path);
        else {
          found.directories.push(path);
          folders.push(path);
        }
      }
    } catch (error) {
      if (folder === "" || !(error as NodeJS.ErrnoException).code) throw error;
      if (!isMissing(error)) skip(folder, "It could not be read.");
    }
  }
  for (const list of [found.files, found.directories, found.excluded, found.repositories]) list.sort();
  return found;
}
