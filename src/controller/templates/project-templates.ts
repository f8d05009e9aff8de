import type { LocalTemplate } from "#ipc/templates.ts";
import type { Log } from "#lib/log.ts";

/** Ready-made code that a new project can start from. */
export type ProjectTemplates = {
  /** The published templates. */
  list(): LocalTemplate[];
  /** Makes a new folder out of a published template. When that fails or is aborted, nothing of the folder stays. */
  makeFolder(
    templateId: string,
    parentPath: string,
    options: { log: Log; signal: AbortSignal; isInAppStorage(folder: string): boolean },
  ): Promise<{
    root: string;
    /** The template's name, which the project gets too. */
    name: string;
    /** The repositories that the folder was combined of; null for one. */
    repoDirs: string[] | null;
  }>;
};
