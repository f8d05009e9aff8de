import { dirname } from "node:path";
import type { ApplyResult } from "#ipc/delivery.ts";
import { probeApplySide } from "../workspace/copies/apply-probe.ts";
import { ReplacedFiles } from "../workspace/set-aside.ts";
import { statCopy, streamCopyFile } from "./copy-files.ts";

const IN_THE_WAY = "In this thread’s copy a folder is where your folder has a file, or the reverse.";

/**
 * Has a thread's copy go on from the person's version of files that both changed. The thread's own are set aside. Gives
 * those that have no place there.
 */
export async function takeFromFolder(
  folderRoot: string,
  copyRoot: string,
  paths: readonly string[],
): Promise<ApplyResult["skipped"]> {
  const copy = new ReplacedFiles(copyRoot, dirname(copyRoot));
  const skipped: ApplyResult["skipped"] = [];
  for (const path of paths) {
    const theirs = statCopy(folderRoot, path);
    const { state } = await probeApplySide(copyRoot, path);
    if (state !== "file" && state !== "absent") skipped.push({ path, reason: "failed", message: IN_THE_WAY });
    else if (theirs.kind === "file") {
      const write = (draft: string) => streamCopyFile(folderRoot, path, draft, theirs.stat.mode & 0o777);
      await copy.place(path, write, { keeps: state === "file" });
    } else if (theirs.kind === "absent" && state === "file") await copy.remove(path);
  }
  return skipped;
}
