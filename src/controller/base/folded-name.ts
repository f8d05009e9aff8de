import { basename, dirname, join } from "node:path";
import { foldedName } from "#shared/workspace/folded-name.ts";
import { lookAt } from "./paths.ts";

export { foldedName };

/** Whether the disk finds names whatever their letter case, told by the name of a folder on it. */
export function ignoresLetterCase(folder: string): boolean {
  const [name, parent] = [basename(folder), dirname(folder)];
  const respelled = name === name.toLowerCase() ? name.toUpperCase() : name.toLowerCase();
  // It has no letters.
  if (respelled === name) return parent !== folder && ignoresLetterCase(parent);
  const [one, other] = [lookAt(folder), lookAt(join(parent, respelled))];
  return one !== null && one.ino === other?.ino && one.dev === other.dev;
}

/** Gives paths below a folder in a form that is the same for all spellings that its disk takes for one. */
export function namesOn(folder: string): (path: string) => string {
  return ignoresLetterCase(folder) ? foldedName : (path) => path;
}
