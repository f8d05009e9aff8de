import { createHash } from "node:crypto";
import { join } from "node:path";
import type { Log } from "#lib/log.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import type { WorkspaceFileService } from "../../workspace/files/files.ts";
import { directoryFingerprint, fileVersion } from "../../workspace/folders/directory-fingerprint.ts";
import type { ThreadPlaces } from "../../workspace/folders/places.ts";

type GoalWorkOptions = {
  files: Pick<WorkspaceFileService, "changesWithWorkspace">;
  places: Pick<ThreadPlaces, "directory">;
  log: Log;
};

/** Tells whether the work on a thread's goal moves. */
export class GoalWork {
  readonly #options: GoalWorkOptions;

  constructor(options: GoalWorkOptions) {
    this.#options = options;
  }

  /** The same as long as the thread's changes are. Null when that cannot be told. */
  async fingerprint(threadId: string): Promise<string | null> {
    const { files, log, places } = this.#options;
    try {
      const folder = await places.directory(threadId);
      if (folder) return await directoryFingerprint(folder.path);
      const { changes, workspace } = await files.changesWithWorkspace(threadId);
      if (changes.status !== "ok" || !workspace) return null;
      const digest = createHash("sha256");
      const slices = new TimeSlices();
      for (const { path, status } of changes.files) {
        await slices.pause();
        digest.update(JSON.stringify([path, status, await fileVersion(join(workspace.hostPath, path))]));
      }
      return `goal-tree:${digest.digest("hex")}`;
    } catch (error) {
      log("Could not read the thread's files for goal progress; stall detection waits.", error);
      return null;
    }
  }

  /** The state of the person's own folder; null where there is none to keep an eye on, undefined when it can't be read. */
  async folder(threadId: string): Promise<string | null | undefined> {
    const { log, places } = this.#options;
    try {
      const folder = await places.directory(threadId);
      return folder && (await directoryFingerprint(folder.path));
    } catch (error) {
      log("Could not read the folder around a goal check.", error);
      return undefined;
    }
  }
}
