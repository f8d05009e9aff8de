import { dirname } from "node:path";
import { ReplacedFiles } from "../workspace/set-aside.ts";
import { statCopy, streamCopyFile } from "./copy-files.ts";

/** Has a thread's copy go on from the person's version of files that both changed. The thread's own are set aside. */
export async function takeFromFolder(folderRoot: string, copyRoot: string, paths: readonly string[]): Promise<void> {
  const copy = new ReplacedFiles(copyRoot, dirname(copyRoot));
  for (const path of paths) {
    const [theirs, ours] = [statCopy(folderRoot, path), statCopy(copyRoot, path)];
    if (theirs.kind === "file") {
      const write = (draft: string) => streamCopyFile(folderRoot, path, draft, theirs.stat.mode & 0o777);
      await copy.place(path, write, { keeps: ours.kind === "file" });
    } else if (theirs.kind === "absent" && ours.kind === "file") await copy.remove(path);
  }
}
