import { hash } from "node:crypto";
import { join } from "node:path";
import type {
  WorkspaceChangesReply,
  WorkspaceEntryInput,
  WorkspaceEntryResult,
  WorkspaceFileDiff,
  WorkspaceListing,
  WorkspacePreviewReply,
  WorkspaceReadReply,
  WorkspaceSearchReply,
  WorkspaceTextSearchResult,
  WorkspaceUploadInput,
  WorkspaceUploadResult,
  WorkspaceWriteInput,
  WorkspaceWriteResult,
} from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import {
  workspaceFileExtension,
  workspaceFilePreviewIsText,
  workspaceFilePreviewKind,
  workspaceFilePreviewMimeType,
  workspaceFileReadLimit,
} from "#shared/workspace/file-previews.ts";
import { hiddenPath } from "#shared/workspace/reserved-paths.ts";
import { namesOn } from "../../base/folded-name.ts";
import { readBounded } from "../../base/paths.ts";
import { DIRECTORY_THREAD, DirectoryThreadRefused } from "../folders/directory.ts";
import { withSizes } from "../folders/directory-status.ts";
import { folderChanges } from "../folders/folder-changes.ts";
import { listFolder } from "../folders/folder-listing.ts";
import { FolderWatches } from "../folders/folder-watches.ts";
import type { Ignores } from "../folders/ignores.ts";
import { directoryIgnores, workspaceIgnores } from "../folders/ignores.ts";
import { placeRoot } from "../folders/places.ts";
import { SourceOwnership } from "../folders/source-ownership.ts";
import { asText, openInside } from "../git/file-content.ts";
import { findGitData } from "../git/git-data.ts";
import type { Checkpoint, Place, Workspace } from "../records.ts";
import type { ListedChanges } from "./changes.ts";
import { copyChanges, firstChanges } from "./changes.ts";
import { copyFileDiff, directoryFileDiff } from "./file-diff.ts";
import { addFile, assertChangeable, changeEntry, replaceText } from "./file-edits.ts";
import { searchPaths, searchText } from "./search.ts";

/** A complete copy with what it started from. */
export type PreparedWorkspace = Workspace & { checkpoint: Checkpoint };

const NOT_MATERIALIZED = { status: "not-materialized" } as const;
const NO_COPY = { kind: "unavailable", message: "The workspace copy is not prepared yet." } as const;

/** The files of threads: those of a thread's copy, or of the person's folder when the thread works there. */
export class WorkspaceFileService {
  readonly #workspaceOf: (threadId: string) => Workspace | null;
  readonly #placeOf: (threadId: string) => Place | null;
  readonly #watches = new FolderWatches<ListedChanges>();
  /** Lets one change at a time into each copy. */
  readonly #changing = new SourceOwnership();

  constructor(workspaceOf: (threadId: string) => Workspace | null, placeOf: (threadId: string) => Place | null) {
    this.#workspaceOf = workspaceOf;
    this.#placeOf = placeOf;
  }

  /** The thread's copy once it is complete. */
  prepared(threadId: string): PreparedWorkspace | null {
    const workspace = this.#workspaceOf(threadId);
    return workspace?.status === "prepared" ? (workspace as PreparedWorkspace) : null;
  }

  async listDir(threadId: string, dirPath: string): Promise<WorkspaceListing> {
    const root = this.#root(threadId);
    if (!root) return NOT_MATERIALIZED;
    return listFolder(root, dirPath);
  }

  async readFile(threadId: string, path: string): Promise<WorkspaceReadReply> {
    const root = this.#root(threadId);
    if (!root) return { kind: "not-materialized" };
    const ext = workspaceFileExtension(path);
    const limit = workspaceFileReadLimit(ext);
    const found = await readVisible(root, path, limit);
    if (!found) return { kind: "not-found" };
    const { size, bytes } = found;
    if (!bytes) return { kind: "too-large", size, limit, ext };
    const content = asText(bytes);
    const version = hash("sha256", bytes);
    return content === null ? { kind: "binary", size, ext, version } : { kind: "text", content, size, ext, version };
  }

  /** The bytes of a picture, video, sound or PDF. */
  async previewFile(threadId: string, path: string): Promise<WorkspacePreviewReply> {
    const root = this.#root(threadId);
    const ext = workspaceFileExtension(path);
    const mime = workspaceFilePreviewMimeType(ext);
    if (!root || !mime || workspaceFilePreviewIsText(workspaceFilePreviewKind(ext))) return { kind: "not-found" };
    const found = await readVisible(root, path, workspaceFileReadLimit(ext));
    return found?.bytes ? { kind: "ok", base64: found.bytes.toString("base64"), mime } : { kind: "not-found" };
  }

  async searchText(threadId: string, query: string): Promise<WorkspaceTextSearchResult> {
    const files = await this.#searched(threadId);
    return files ? searchText(files.root, files.ignores, query) : NOT_MATERIALIZED;
  }

  /** Finds files and folders by name. */
  async search(threadId: string, query: string, options: { filesOnly: boolean }): Promise<WorkspaceSearchReply> {
    const files = await this.#searched(threadId);
    return files ? searchPaths(files.root, files.ignores, query, options) : NOT_MATERIALIZED;
  }

  /** What the thread changed: its copy against what that started from, or what is uncommitted in the person's folder. */
  async changes(threadId: string): Promise<WorkspaceChangesReply> {
    return (await this.changesWithWorkspace(threadId)).changes;
  }

  /** The changes and the copy that they were found in, so that both are of one moment. */
  async changesWithWorkspace(
    threadId: string,
    options?: { isFollowed: boolean },
  ): Promise<{ changes: WorkspaceChangesReply; workspace: PreparedWorkspace | null }> {
    const place = this.#placeOf(threadId);
    if (place?.place === "directory") return { changes: await directoryChanges(place.path), workspace: null };
    const workspace = this.prepared(threadId);
    if (!workspace) return { changes: NOT_MATERIALIZED, workspace };
    return { changes: await firstChanges(workspace.hostPath, await this.allChanges(workspace, options)), workspace };
  }

  /**
   * All changes of a copy. Who follows them, and so asks again before long, gets those that were found last until the
   * system tells of a new one.
   */
  allChanges({ checkpoint, hostPath }: PreparedWorkspace, { isFollowed = false } = {}): Promise<ListedChanges> {
    const read = () => copyChanges(hostPath, checkpoint);
    // Who follows them gets also what somebody else reads now.
    if (!isFollowed && !this.#watches.expectChange(hostPath)) return read();
    return this.#watches.latest(hostPath, checkpoint, () => workspaceIgnores(hostPath, checkpoint), read);
  }

  /** Does the same for who asks again and again, unless nothing changed since the revision that it names. */
  async changesUnless(threadId: string, known: string): Promise<WorkspaceChangesReply> {
    // Named before the look: what changes meanwhile is found by the next one.
    const revision = await this.#revision(threadId);
    if (revision !== null && revision === known) return { status: "unchanged" };
    const { changes } = await this.changesWithWorkspace(threadId, { isFollowed: true });
    return changes.status === "ok" && revision !== null ? { ...changes, revision } : changes;
  }

  /** The same until the thread's changes may be others. Null where only reading them tells. */
  async #revision(threadId: string): Promise<string | null> {
    const place = this.#placeOf(threadId);
    if (place?.place === "directory") {
      const { path } = place;
      return holdsGitData(path) ? this.#watches.revision(path, null, () => directoryIgnores(path)) : null;
    }
    const workspace = this.prepared(threadId);
    if (!workspace) return null;
    const { checkpoint, hostPath } = workspace;
    return this.#watches.revision(hostPath, checkpoint, () => workspaceIgnores(hostPath, checkpoint));
  }

  /** One changed file as it was and as it is. */
  async diffFile(threadId: string, path: string): Promise<WorkspaceFileDiff> {
    const place = this.#placeOf(threadId);
    if (place?.place === "directory") return directoryFileDiff(place.path, path);
    const workspace = this.prepared(threadId);
    return workspace ? copyFileDiff(workspace.hostPath, workspace.checkpoint, path) : { kind: "not-materialized" };
  }

  async writeFile(threadId: string, input: WorkspaceWriteInput): Promise<WorkspaceWriteResult> {
    const workspace = this.#changeable(threadId);
    if (!workspace) return { kind: "not-found" };
    assertChangeable(input.filePath);
    return this.#changing.run([workspace.hostPath], () => replaceText(workspace.hostPath, input));
  }

  async entryOperation(threadId: string, input: WorkspaceEntryInput): Promise<WorkspaceEntryResult> {
    const workspace = this.#changeable(threadId);
    if (!workspace) return NO_COPY;
    assertChangeable(input.path);
    if (input.action === "rename") assertChangeable(input.destination);
    const { checkpoint, hostPath } = workspace;
    const isMoved = input.action === "rename" || input.action === "delete";
    const name = namesOn(hostPath);
    if (isMoved && checkpoint.repos.some(({ dir }) => name(dir) === name(input.path)))
      throw new Error("Repository roots cannot be renamed or deleted.");
    return this.#changing.run([hostPath], () => changeEntry(hostPath, input));
  }

  async uploadFile(threadId: string, input: WorkspaceUploadInput): Promise<WorkspaceUploadResult> {
    const workspace = this.#changeable(threadId);
    if (!workspace) return NO_COPY;
    assertChangeable(input.filePath);
    return this.#changing.run([workspace.hostPath], () => addFile(workspace.hostPath, input));
  }

  #root(threadId: string): string | null {
    const place = this.#placeOf(threadId);
    return place && placeRoot(place);
  }

  async #searched(threadId: string): Promise<{ root: string; ignores: Ignores } | null> {
    const place = this.#placeOf(threadId);
    if (place?.place === "directory") return { root: place.path, ignores: await directoryIgnores(place.path) };
    const workspace = this.prepared(threadId);
    if (!workspace) return null;
    const { hostPath, checkpoint } = workspace;
    return { root: hostPath, ignores: await workspaceIgnores(hostPath, checkpoint) };
  }

  /** The copy in which the person may change files; a thread in their own folder has none. */
  #changeable(threadId: string): PreparedWorkspace | null {
    if (this.#placeOf(threadId)?.place === "directory") throw new DirectoryThreadRefused(DIRECTORY_THREAD.fileWrites);
    return this.prepared(threadId);
  }
}

/** Null when there is no such file to see; no bytes when there are more than `limit`. */
async function readVisible(
  root: string,
  path: string,
  limit: number,
): Promise<{ size: number; bytes: Buffer | null } | null> {
  const opened = hiddenPath(path) ? null : await openInside(root, path);
  if (!opened) return null;
  await using file = opened.file;
  const bytes = await readBounded(file, limit);
  return { size: bytes?.length ?? opened.stat.size, bytes };
}

/** Whether nothing outside the folder says what is committed. */
function holdsGitData(root: string): boolean {
  try {
    const found = findGitData(root);
    return !found || found.commonDir === join(root, ".git");
  } catch {
    return false; // It belongs elsewhere.
  }
}

async function directoryChanges(root: string): Promise<WorkspaceChangesReply> {
  const found = await folderChanges(root);
  if (!found) return NOT_MATERIALIZED;
  const visible = found.changes.filter(({ path }) => !hiddenPath(path));
  const listed = visible.slice(0, WORKSPACE_LIST_LIMITS.changes).map(({ path, status }) => ({ path, status }));
  const files = await withSizes(root, listed);
  const counts = { added: 0, modified: 0, deleted: 0, total: files.length };
  for (const file of files) counts[file.status]++;
  return { status: "ok", files, counts, truncated: !found.isComplete || files.length < visible.length, unverified: 0 };
}
