import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isMissing, lookAt } from "../base/paths.ts";
import { streamCopyFile } from "./copy-files.ts";

/** Git LFS keeps contents here, in the Git data, under their SHA-256. Commits hold no more than that. */
const STORE = "lfs/objects";
const STORED = /^([0-9a-f]{2})\/([0-9a-f]{2})\/\1\2[0-9a-f]{60}$/;

/** Brings the large contents that one repository has to another. Those that are not what they are called stay behind. */
export async function bringLargeFiles(from: string, to: string): Promise<void> {
  const store = join(from, STORE);
  const paths = await readdir(store, { recursive: true }).catch((error) => {
    if (isMissing(error)) return [];
    throw error;
  });
  for (const path of paths.filter((path) => STORED.test(path))) {
    const target = join(to, STORE, path);
    if (lookAt(target)) continue;
    for (const folder of [dirname(target), join(to, "lfs/tmp")]) await mkdir(folder, { recursive: true });
    // Git LFS removes what is left behind there.
    const draft = join(to, "lfs/tmp", randomUUID());
    const { hash } = await streamCopyFile(store, path, draft, 0o644);
    await (hash === basename(path) ? rename(draft, target) : rm(draft));
  }
}
