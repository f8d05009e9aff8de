import { hash, randomUUID } from "node:crypto";
import { link, lstat, mkdir, rename, rm, rmdir, unlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import type {
  WorkspaceEntryInput,
  WorkspaceEntryResult,
  WorkspaceUploadInput,
  WorkspaceUploadResult,
  WorkspaceWriteInput,
  WorkspaceWriteResult,
} from "#ipc/workspace.ts";
import { MAX_WORKSPACE_UPLOAD_BYTES, WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { asText, openInside } from "./file-content.ts";
import {
  durableWrite,
  lstatIfPresent,
  readBounded,
  relativePath,
  safeEntryPath,
  safePath,
  syncDirectory,
} from "./paths.ts";
import { walk } from "./walk.ts";

const NEW_FILE_MODE = 0o644;
/** The length of a file of exactly the largest size, as base64. */
const MOST_BASE64_CHARACTERS = Math.ceil(MAX_WORKSPACE_UPLOAD_BYTES / 3) * 4;

/** Fails for a path that the application keeps for itself or that no file may have. */
export function assertChangeable(path: string): void {
  if (hiddenPath(path) || path === ".tarn")
    throw new Error(`${path} is reserved or hidden and cannot be changed here.`);
  relativePath(path);
}

/** Replaces the text of a file if it is still the one that the editor loaded. */
export async function replaceText(root: string, input: WorkspaceWriteInput): Promise<WorkspaceWriteResult> {
  const limit = WORKSPACE_TEXT_FILE_LIMIT;
  const bytes = Buffer.from(input.content);
  if (bytes.length > limit) return { kind: "too-large", size: bytes.length, limit };

  const opened = await openInside(root, input.filePath);
  if (!opened) return { kind: "not-found" };
  await using file = opened.file;
  const { stat } = opened;
  const current = await readBounded(file, limit);
  if (!current) return { kind: "too-large", size: stat.size, limit };
  const content = asText(current);
  if (content === null) return { kind: "not-found" };
  const version = hash("sha256", current);
  if (version !== input.expectedVersion) return { kind: "conflict", content, size: current.length, version };

  const path = await safePath(root, input.filePath);
  await using draft = await temporaryFile(dirname(path), "edit", bytes, stat.mode & 0o777);
  const now = await lstatIfPresent(await safePath(root, input.filePath));
  // The agent may have saved the file meanwhile, and its text must not be lost.
  if (now?.ino !== stat.ino || now.ctimeMs !== stat.ctimeMs) return replaceText(root, input);
  await rename(draft.path, path);
  await syncDirectory(dirname(path));
  return { kind: "ok", size: bytes.length, version: hash("sha256", bytes) };
}

/** Adds a file. One that exists is never replaced. */
export async function addFile(
  root: string,
  { filePath, base64 }: WorkspaceUploadInput,
): Promise<WorkspaceUploadResult> {
  const tooLarge = { kind: "too-large", limit: MAX_WORKSPACE_UPLOAD_BYTES } as const;
  if (base64.length > MOST_BASE64_CHARACTERS) return tooLarge;
  const bytes = Buffer.from(base64, "base64");
  if (bytes.toString("base64") !== base64) throw new Error("Upload payload is not valid base64.");
  if (bytes.length > MAX_WORKSPACE_UPLOAD_BYTES) return tooLarge;
  return outcome(async () => {
    const path = await safeEntryPath(root, filePath);
    await using draft = await temporaryFile(dirname(path), "upload", bytes, NEW_FILE_MODE);
    await link(draft.path, path);
    await syncDirectory(dirname(path));
  });
}

/** Makes, moves or removes a file or folder. Nothing that exists is replaced. */
export function changeEntry(root: string, input: WorkspaceEntryInput): Promise<WorkspaceEntryResult> {
  return outcome(async () => {
    const path = await safeEntryPath(root, input.path);
    switch (input.action) {
      case "create-file":
        await durableWrite(path, "", NEW_FILE_MODE);
        break;
      case "create-folder":
        await mkdir(path);
        break;
      case "delete":
        await assertOrdinaryTree(path);
        await rm(path, { recursive: true });
        break;
      case "rename": {
        await assertOrdinaryTree(path);
        if (input.destination.startsWith(`${input.path}/`)) throw new Error("A folder cannot be moved into itself.");
        const destination = await safeEntryPath(root, input.destination);
        await move(path, destination);
        await syncDirectory(dirname(destination));
      }
    }
    await syncDirectory(dirname(path));
  });
}

async function outcome(change: () => Promise<void>): Promise<{ kind: "ok" | "exists" | "not-found" }> {
  try {
    await change();
    return { kind: "ok" };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === "EEXIST" || code === "ENOTEMPTY") return { kind: "exists" };
    if (code === "ENOENT") return { kind: "not-found" };
    throw error;
  }
}

/** A new file in the folder for which it is meant, which is gone afterwards unless it was moved to its place. */
async function temporaryFile(folder: string, purpose: "edit" | "upload", bytes: Buffer, mode: number) {
  const path = join(folder, `.tarn-${purpose}-${randomUUID()}`);
  const remove = () => rm(path, { force: true });
  try {
    await durableWrite(path, bytes, mode);
  } catch (error) {
    await remove();
    throw error;
  }
  return { path, [Symbol.asyncDispose]: remove };
}

async function assertOrdinaryTree(path: string): Promise<void> {
  const found = await lstat(path);
  const below = found.isDirectory() ? await walk(path, () => false) : null;
  if (below && !below.isComplete) throw new Error("This folder is too large to change from Files.");
  const isOrdinary = below ? below.entries.every(({ kind }) => kind === "file" || kind === "dir") : found.isFile();
  if (!isOrdinary) throw new Error("Only regular files and folders can be changed from Files.");
}

/** Renames without replacing anything, which a plain rename would do. */
async function move(path: string, destination: string): Promise<void> {
  const [found, inPlace] = [await lstat(path), await lstatIfPresent(destination)];
  const isRespelled = path !== destination && path.toLowerCase() === destination.toLowerCase();
  if (isRespelled && inPlace?.ino === found.ino) {
    // The disk ignores case: this is the entry itself.
    await rename(path, destination);
  } else if (found.isFile()) {
    await link(path, destination);
    await unlink(path);
  } else {
    await mkdir(destination);
    try {
      await rename(path, destination);
    } catch (error) {
      // It stays when someone put a file into it.
      await rmdir(destination).catch(() => {});
      throw error;
    }
  }
}
