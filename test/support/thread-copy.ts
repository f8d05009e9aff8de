/*
 * Lays out on disk what a workspace record describes: a folder of files, an objects folder that
 * holds each content under its SHA-256, and a checkpoint that ties path, hash and mode together.
 * threadCopy writes each entry twice, through putFile at its path and then as an object, so record
 * and disk start out in step. The changes replace whole fields of the checkpoint only and touch
 * nothing on disk.
 */
import { hash, randomUUID } from "node:crypto";
import { chmod, mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Checkpoint, FileVersion, Workspace } from "../../src/controller/workspace/records.ts";
import { SYMLINK_MODE } from "../../src/controller/workspace/records.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** A file's text, with its permission bits where they matter, or the target of a link. */
export type CopiedFile = string | { text: string; mode: number } | { link: string };

/** A thread's complete copy of a plain folder with these files, as copying one leaves it. */
export async function threadCopy(
  files: Record<string, CopiedFile>,
  changes: Partial<Checkpoint> = {},
): Promise<Workspace & { checkpoint: Checkpoint }> {
  const state = await temporaryFolder();
  const hostPath = join(state, "files");
  await mkdir(hostPath);
  await mkdir(join(state, "objects"));
  const versions: Record<string, FileVersion> = {};
  for (const [path, file] of Object.entries(files)) {
    await putFile(hostPath, path, file);
    // A link's content is its target, so { link: "a.txt" } is hashed and stored as the text a.txt,
    // with SYMLINK_MODE as its mode.
    const content = typeof file === "string" ? file : "link" in file ? file.link : file.text;
    const mode = typeof file === "string" ? 0o644 : "link" in file ? SYMLINK_MODE : file.mode;
    versions[path] = { hash: hash("sha256", content), mode };
    // Entries with equal content share one object, because the name is the hash; the second write
    // puts the same bytes there again.
    await writeFile(join(state, "objects", versions[path].hash), content);
  }
  const checkpoint: Checkpoint = {
    version: 1,
    head: "directory",
    indexHash: null,
    files: versions,
    gitBlobs: {},
    excludedRoots: [],
    skipped: [],
    skippedCount: 0,
    repos: [],
    ...changes,
  };
  return {
    id: randomUUID(),
    projectId: randomUUID(),
    threadId: randomUUID(),
    status: "prepared",
    hostPath,
    checkpoint,
    error: null,
    recovery: [],
    sourceGrant: { id: randomUUID(), revision: 1, device: "1", inode: "1" },
    includeUntracked: true,
    createdAt: new Date(0).toISOString(),
  };
}

/** Writes a file or link with the folders that it needs. */
export async function putFile(root: string, path: string, file: CopiedFile): Promise<void> {
  const full = join(root, path);
  await mkdir(dirname(full), { recursive: true });
  if (typeof file === "string") return writeFile(full, file);
  if ("link" in file) return symlink(file.link, full);
  await writeFile(full, file.text);
  // A separate chmod sets the bits exactly, whereas a mode passed at creation would be cut down by
  // the umask.
  await chmod(full, file.mode);
}
