/*
 * Turns what a thread changed into the diff list its reviewers read, or into a sentence that says
 * why there is nothing to review. Both public methods branch on the place: a thread in a directory
 * gets one diff of the whole folder, any other gets a patch put together file by file from its
 * workspace and checkpoint. Either way the text is held to one size limit, and a cut is told
 * inside the patch itself.
 */
import type { RepoDiff } from "#lib/agent-runs/code-review-stage/review-scope.ts";
import { toRepoDiff } from "#lib/agent-runs/code-review-stage/review-scope.ts";
import { listedFileDiff } from "../../workspace/files/file-diff.ts";
import type { WorkspaceFileService } from "../../workspace/files/files.ts";
import { threadFolderDiff } from "../../workspace/folders/folder-reads.ts";
import type { ThreadPlaces } from "../../workspace/folders/places.ts";
import type { Place } from "../../workspace/records.ts";
import { headerOnly, patchFor } from "./file-patch.ts";

/**
 * Counted in string length. For a copy the limit decides only whether the next file is still read:
 * with 1,000 left, a part of 5,000 goes in whole, the budget falls to -4,000, and the files after
 * it get a header alone.
 */
const MAX_PATCH_CHARS = 2_000_000;
/** What a thread works in is one repository to its reviewers. */
const REPO = ".";
/** Stands for the files that are not told of. */
const NOTE_PATH = ".tarn-review-note";

type ReviewedChangesOptions = {
  files: Pick<WorkspaceFileService, "changes" | "changesWithWorkspace">;
  places: Pick<ThreadPlaces, "directory">;
};

/** What a thread changed, as its reviewers read it. */
export class ReviewedChanges {
  readonly #options: ReviewedChangesOptions;

  constructor(options: ReviewedChangesOptions) {
    this.#options = options;
  }

  /** Why there is nothing to review; null when there is something. */
  async whyNone(threadId: string, { place }: Pick<Place, "place">): Promise<string | null> {
    if (place === "directory") {
      const diff = await this.#folderDiff(threadId);
      return diff.status === "none" ? diff.message : null;
    }
    const changes = await this.#options.files.changes(threadId);
    // A status other than "ok" gives the same sentence as an empty list.
    return changes.status === "ok" && changes.files.length > 0 ? null : "There are no changes to review.";
  }

  /** The changes as they are now; an empty list without any. */
  async capture(threadId: string, { place }: Pick<Place, "place">): Promise<RepoDiff[]> {
    const patch = place === "directory" ? await this.#folderPatch(threadId) : await this.#copyPatch(threadId);
    // A patch of nothing but whitespace counts as no changes, so no empty repository reaches the
    // reviewers.
    return patch.trim() ? [toRepoDiff(REPO, patch)] : [];
  }

  #folderDiff(threadId: string) {
    return threadFolderDiff(this.#options.places, threadId, { maxChars: MAX_PATCH_CHARS });
  }

  async #folderPatch(threadId: string): Promise<string> {
    const diff = await this.#folderDiff(threadId);
    if (diff.status === "none") return "";
    const note =
      "some changes were left out: the review diff budget was reached; inspect the other changed files in the folder";
    return diff.truncated ? `${diff.patch}\n${headerOnly(NOTE_PATH, note)}` : diff.patch;
  }

  async #copyPatch(threadId: string): Promise<string> {
    const { files } = this.#options;
    const { changes, workspace } = await files.changesWithWorkspace(threadId);
    // The file diffs need the workspace's path and checkpoint, so without a workspace there is
    // nothing to read.
    if (changes.status !== "ok" || !workspace) return "";
    const parts: string[] = [];
    let budget = MAX_PATCH_CHARS;
    for (const { path } of changes.files) {
      const part =
        budget > 0
          ? patchFor(await listedFileDiff(workspace.hostPath, workspace.checkpoint, path))
          : headerOnly(
              path,
              "change not included: the review diff budget was reached; inspect the file in the workspace",
            );
      // A file without a patch is left out and uses up none of the budget.
      if (part === null) continue;
      parts.push(part);
      budget -= part.length;
    }
    if (changes.truncated)
      parts.push(
        headerOnly(NOTE_PATH, "the change list was cut short; other changed files may exist in the workspace"),
      );
    return parts.join("\n");
  }
}
