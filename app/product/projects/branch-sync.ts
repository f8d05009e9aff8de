import { useEventListener } from "@vueuse/core";
import { readonly, ref, shallowReadonly, shallowRef, watch } from "vue";
import type { FolderPull, FolderSync, FolderSyncRepo } from "#ipc/projects.ts";
import { LOCATE_FOLDER } from "#shared/product/locate-folder.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import type { FolderService } from "./folder-service.ts";

/** The controller itself fetches at most once a minute. */
const MIN_INTERVAL = 30_000;
const RECENT = 60_000;

export type BranchSync = ReturnType<typeof useBranchSyncStatus>;

/**
 * Follows where a project's folder stands against its remotes. What can't be told is left out without a word, but for a
 * folder that the person has to locate.
 */
export function useBranchSyncStatus(
  folders: Pick<FolderService, "syncStatus" | "pull">,
  projectId: () => string | null,
  baseBranch: () => string | null,
) {
  const status = shallowRef<FolderSync | null>(null);
  /** Why no thread can start here before the person says where the folder is. */
  const lostFolder = ref<string | null>(null);
  const pulling = ref(false);
  let asked = 0;
  let applied = 0;
  let askedAt = Number.NEGATIVE_INFINITY;
  let appliedAt = Number.NEGATIVE_INFINITY;

  async function refresh(fetch: boolean): Promise<void> {
    const [project, branch] = [projectId(), baseBranch()];
    if (!project) return;
    const number = ++asked;
    askedAt = Date.now();
    const answer = await folders.syncStatus(project, branch, fetch).catch((error) => failureMessage(error, ""));
    if (number < applied || project !== projectId() || branch !== baseBranch()) return;
    lostFolder.value = typeof answer === "string" && answer.includes(LOCATE_FOLDER) ? answer : null;
    if (typeof answer === "string") return;
    applied = number;
    appliedAt = Date.now();
    status.value = answer;
  }

  watch(
    [projectId, baseBranch],
    () => {
      status.value = null;
      lostFolder.value = null;
      void refresh(false);
      void refresh(true);
    },
    { immediate: true },
  );
  useEventListener(document, "visibilitychange", () => {
    if (document.visibilityState === "visible") void refresh(true);
  });

  return {
    status: shallowReadonly(status),
    lostFolder: readonly(lostFolder),
    pulling: readonly(pulling),
    refresh,

    /** Takes what the remotes have newer; null when there is nothing to pull for, or a pull under way. */
    async pull(): Promise<FolderPull | null> {
      const project = projectId();
      if (!project || pulling.value) return null;
      pulling.value = true;
      try {
        return await folders.pull(project, baseBranch());
      } finally {
        pulling.value = false;
        void refresh(false);
      }
    },

    /** The person is about to start something here. */
    touch(): void {
      if (!pulling.value && Date.now() - askedAt >= MIN_INTERVAL) void refresh(true);
    },

    /** The status, unless it is too old to go by. */
    recent: (maxAge = RECENT): FolderSync | null =>
      !pulling.value && Date.now() - appliedAt <= maxAge ? status.value : null,
  };
}

/** The repositories of which a copy can't have both the folder's own work and the remote's newer commits. */
export function repositoriesToDecide({ repos }: FolderSync): FolderSyncRepo[] {
  return repos.filter(({ state, uncommitted }) => state === "diverged" || (state === "behind" && uncommitted !== null));
}
