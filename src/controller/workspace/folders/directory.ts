import { realpath, stat } from "node:fs/promises";
import { join, relative } from "node:path";
import { Refusal } from "#shared/refusal.ts";
import { contains } from "../../base/paths.ts";

/** Declines what a thread does not have where it works: in the person's folder itself, or in a copy of it. */
export class DirectoryThreadRefused extends Refusal {}

/** What is not there for a thread that works in the person's folder itself, and what to do instead. */
export const DIRECTORY_THREAD = {
  delivery:
    "This thread works in your folder itself, so its changes are already there: Tarnwick does not commit, push, merge or apply them for it. Use Git in the folder as you normally would.",
  fileWrites:
    "This thread works in your folder itself: edit its files in your own editor. The file panel only reads them here.",
  apply:
    "This thread works in your folder itself, so there is no copy to apply: its changes are already in the folder.",
  copy: "This thread works in your folder itself, so it has no workspace copy.",
  environment:
    "This thread works in your folder itself on this computer, so Tarnwick runs no sandbox, apps or services for it. Start them yourself in the folder.",
  terminal: (path: string) =>
    `This thread works in your folder itself, so it has no sandbox to open a terminal in. Open your own terminal in ${path}.`,
} as const;

/** The reverse: what only a thread in the person's folder has. */
export const COPY_THREAD = {
  folder: "This thread works in its own copy.",
  status: "This thread works in its own copy: its Changes and Delivery views show its state.",
  diff: "This thread works in its own copy: its Changes view shows its diff.",
} as const;

/** Answers the folder in which a thread is to start, relative to the project's folder, and refuses one outside of it. */
export async function checkedStartDir(root: string, startDir: string): Promise<string> {
  const realRoot = await realpath(root);
  const folder = await realpath(join(realRoot, startDir)).catch(() => {
    throw new DirectoryThreadRefused("The start folder does not exist in the project.");
  });
  if (!contains(realRoot, folder) || !(await stat(folder)).isDirectory())
    throw new DirectoryThreadRefused("The start folder must be a folder inside the project.");
  return relative(realRoot, folder);
}
