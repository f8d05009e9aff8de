import { randomUUID } from "node:crypto";
import { lstatSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import type { VideoFolder } from "#lib/video-kit/video-folder.ts";
import type { Workplace } from "../artifacts/artifact-tools.ts";

const VIDEOS = ".tarn/video";
const DRAFT = ".take-";

/** Opens a video's folder where an agent works, which may change it meanwhile. */
export function openVideoFolder({ root, cwd }: Workplace, name: string): VideoFolder & { names(): string[] } {
  const folder = `${VIDEOS}/${name}`;
  const inFolder = <Result>(work: () => Result) => inPinnedFolder(root, folder, work, { create: true });
  // What fails here fails before anything is paid for.
  inFolder(() => {});
  inPinnedFolder(root, VIDEOS, leaveOutOfChanges);
  return {
    path: `${cwd}/${folder}`,
    names: () => inFolder(() => readdirSync(".")),
    replace(files, stale) {
      const draft = DRAFT + randomUUID();
      try {
        for (const { path, bytes } of files) {
          const write = () => writeFileSync(basename(path), bytes, { flag: "wx" });
          inPinnedFolder(root, join(folder, draft, dirname(path)), write, { create: true });
        }
        // By its path, the draft may have become a link, and what is moved out of it something of the person's.
        inPinnedFolder(root, join(folder, draft), () => {
          // Another draft is left from a process that was ended.
          const isOld = (entry: string) => stale?.test(entry) || (entry.startsWith(DRAFT) && entry !== draft);
          const old = readdirSync("..").filter(isOld);
          const fresh = readdirSync(".");
          for (const entry of new Set([...old, ...fresh])) rmSync(join("..", entry), { recursive: true, force: true });
          for (const entry of fresh) renameSync(entry, join("..", entry));
        });
      } finally {
        inFolder(() => rmSync(draft, { recursive: true, force: true }));
      }
    },
  };
}

/** The person's own folder may be a repository that knows nothing of ours. */
function leaveOutOfChanges(): void {
  if (!lstatSync(".gitignore", { throwIfNoEntry: false })) writeFileSync(".gitignore", "*\n", { flag: "wx" });
}
