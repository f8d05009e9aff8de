import type { FolderSourceChoice } from "#ipc/threads.ts";
import { type BranchSync, repositoriesToDecide } from "../../projects/branch-sync.ts";
import type FolderSourceDialog from "../../projects/folder-source-dialog.vue";

/**
 * From what a new thread starts where the folder and its remotes have gone separate ways; nothing where they have not,
 * and false when the person wants neither.
 */
export async function chooseFolderSource(
  sync: BranchSync,
  dialog: InstanceType<typeof FolderSourceDialog> | null,
): Promise<FolderSourceChoice | undefined | false> {
  if (!sync.recent()) await sync.refresh(false);
  const standing = sync.recent();
  const toDecide = standing ? repositoriesToDecide(standing) : [];
  // The person may have gone to another page meanwhile.
  return toDecide.length > 0 ? ((await dialog?.ask(toDecide)) ?? false) : undefined;
}
