import { execFile } from "node:child_process";
import { hash, randomUUID } from "node:crypto";
import { linkSync, lstatSync, mkdirSync, renameSync, unlinkSync } from "node:fs";
import { lstat, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { promisify } from "node:util";
import type {
  WorkspaceEntryInput,
  WorkspaceEntryResult,
  WorkspaceUploadInput,
  WorkspaceUploadResult,
  WorkspaceWriteInput,
  WorkspaceWriteResult,
} from "#ipc/workspace.ts";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { MAX_WORKSPACE_UPLOAD_BYTES, WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { foldedName, namesOn } from "../../base/folded-name.ts";
import { durableWrite, readBounded, relativePath, safeEntryPath, safePath, syncDirectory } from "../../base/paths.ts";
import { walk } from "../folders/walk.ts";
import { asText, openInside } from "../git/file-content.ts";

const NEW_FILE_MODE = 0o644;
/** The length of a file of exactly the largest size, as base64. */
const MOST_BASE64_CHARACTERS = Math.ceil(MAX_WORKSPACE_UPLOAD_BYTES / 3) * 4;

/** Fails for a path that the application keeps for itself or that no file may have. */
export function assertChangeable(path: string): void {
  if (hiddenPath(path) || path.toLowerCase() === ".tarn")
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
  await using draft = await draftOf(root, bytes, stat.mode & 0o777);
  const isReplaced = at(root, input.filePath, (name) => {
    const now = lstatSync(name, { throwIfNoEntry: false });
    // The agent may have saved the file meanwhile, and its text must not be lost.
    if (now?.ino !== stat.ino || now.ctimeMs !== stat.ctimeMs) return false;
    renameSync(draft.path, name);
    return true;
  });
  if (!isReplaced) return replaceText(root, input);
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
  return outcome(() => add(root, filePath, bytes));
}

async function add(root: string, filePath: string, bytes: Uint8Array): Promise<void> {
  const path = await safeEntryPath(root, filePath);
  await using draft = await draftOf(root, bytes, NEW_FILE_MODE);
  at(root, filePath, (name) => linkSync(draft.path, name));
  await syncDirectory(dirname(path));
}

/** Makes, moves or removes a file or folder. Nothing that exists is replaced. */
export function changeEntry(root: string, input: WorkspaceEntryInput): Promise<WorkspaceEntryResult> {
  return outcome(async () => {
    const path = await safeEntryPath(root, input.path);
    switch (input.action) {
      case "create-file":
        await add(root, input.path, new Uint8Array());
        break;
      case "create-folder":
        at(root, input.path, (name) => mkdirSync(name));
        break;
      case "delete":
        await remove(root, input.path);
        break;
      case "rename": {
        await assertMovable(path);
        const name = namesOn(root);
        if (name(input.destination).startsWith(`${name(input.path)}/`))
          throw new Error("A folder cannot be moved into itself.");
        const destination = await safeEntryPath(root, input.destination);
        move(root, input.path, input.destination);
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

/** Changes an entry by its name in its own folder, whatever an agent puts in the place of the folders on the way. */
function at<Result>(root: string, path: string, change: (name: string) => Result): Result {
  return inPinnedFolder(root, dirname(path), () => change(basename(path)));
}

/** A place beside the copy, on the same disk and out of the agent's reach. */
function besides(root: string): string {
  return join(dirname(root), `.tarn-edit-${randomUUID()}`);
}

/** A new file that is gone afterwards unless it was moved to its place. */
async function draftOf(root: string, bytes: Uint8Array, mode: number) {
  const path = besides(root);
  const dispose = () => rm(path, { force: true });
  try {
    await durableWrite(path, bytes, mode);
  } catch (error) {
    await dispose();
    throw error;
  }
  return { path, [Symbol.asyncDispose]: dispose };
}

async function remove(root: string, path: string): Promise<void> {
  const removed = besides(root);
  at(root, path, (name) => renameSync(name, removed));
  // A program that is still at work in there could lead Node's own removal elsewhere through a link.
  await promisify(execFile)("/bin/rm", ["-rf", "--", removed], { env: {} });
}

async function assertMovable(path: string): Promise<void> {
  const found = await lstat(path);
  const below = found.isDirectory() ? await walk(path, () => false) : null;
  if (below && !below.isComplete) throw new Error("This folder is too large to change from Files.");
  const isOrdinary = below ? below.entries.every(({ kind }) => kind !== "special") : found.isFile();
  if (!isOrdinary) throw new Error("Only regular files and folders can be renamed from Files.");
}

/** Renames without replacing anything, which a plain rename would do. */
function move(root: string, path: string, destination: string): void {
  const found = at(root, path, (name) => lstatSync(name));
  const inPlace = at(root, destination, (name) => lstatSync(name, { throwIfNoEntry: false }));
  const isRespelled = path !== destination && foldedName(path) === foldedName(destination);
  const between = besides(root);
  if (isRespelled && inPlace?.ino === found.ino) {
    // The disk ignores case: this is the entry itself.
    at(root, destination, (name) => renameSync(basename(path), name));
  } else if (found.isFile()) {
    at(root, path, (name) => linkSync(name, between));
    try {
      // A Mac links what a link leads to.
      if (lstatSync(between).ino !== found.ino) throw new Error(`${path} changed while it was moved.`);
      at(root, destination, (name) => linkSync(between, name));
      at(root, path, unlinkSync);
    } finally {
      unlinkSync(between);
    }
  } else {
    at(root, destination, (name) => mkdirSync(name));
    at(root, path, (name) => renameSync(name, between));
    try {
      at(root, destination, (name) => renameSync(between, name));
    } catch (error) {
      // The new folder stays when someone put a file into it.
      at(root, path, (name) => renameSync(between, name));
      throw error;
    }
  }
}
