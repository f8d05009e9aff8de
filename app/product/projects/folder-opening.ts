/*
 * Carries one folder from being picked to being opened as a project. The folder comes in through
 * `choose` or `take`, is held as the selection, gets its preflight from an inspection and leaves
 * through `open`, which opens a project or reconnects a known one. A selection without a preflight
 * means that the inspection still runs or has failed, and `open` does nothing until both are
 * there.
 */
import { computed, type Ref, ref, shallowReadonly, shallowRef } from "vue";
import {
  type FolderPreflight,
  type FolderSelection,
  LOCAL_PROJECT_NAME_MAX,
  type LocalProject,
} from "#ipc/projects.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import type { FolderService } from "./folder-service.ts";

/** The project whose history moves to another folder. */
export type ReconnectedProject = { id: string; name: string; includeUntracked: boolean };

type OpeningOptions = {
  folders: Pick<FolderService, "choose" | "inspect" | "open" | "reconnect">;
  /** Whether copies take untracked files, as the person chose last. */
  includeByDefault: Ref<boolean>;
  /**
   * Asked again when a folder is held, reviewed and opened, so the answer is not fixed when the
   * opening is created.
   */
  reconnected?: (() => ReconnectedProject | undefined) | undefined;
  onOpened(project: LocalProject): void;
};

/** Opens a folder as a project: the person chooses it, sees what copies will take of it, and says yes. */
export function createFolderOpening({
  folders,
  includeByDefault,
  reconnected = () => undefined,
  onOpened,
}: OpeningOptions) {
  const choosing = ref(false);
  const opening = ref(false);
  // Shallow, because `inspect` compares the held object by identity. A deep `ref` would hand back
  // a proxy, which never equals the plain object that was put in.
  const selection = shallowRef<FolderSelection | null>(null);
  const preflight = shallowRef<FolderPreflight | null>(null);
  const name = ref("");
  const includeUntracked = ref(true);
  const error = ref<string | null>(null);

  // Two repositories with 2 and 3 untracked files give 5; without a preflight the sum is 0.
  const untrackedCount = computed(() =>
    (preflight.value?.layout.repos ?? []).reduce((count, repo) => count + repo.untrackedCount, 0),
  );
  /** Otherwise there is nothing to include or to leave out. */
  const asksForUntracked = computed(() => untrackedCount.value > 0 || Boolean(preflight.value?.reopeningProject));
  // Measured after trimming, just as `open` sends the name, so spaces alone count as no name.
  const nameError = computed(() => {
    const { length } = name.value.trim();
    if (length === 0) return "Give the project a name.";
    return length > LOCAL_PROJECT_NAME_MAX ? `A name has at most ${LOCAL_PROJECT_NAME_MAX} characters.` : null;
  });

  // Does not stop an inspection under way. Its answer is dropped later, when `inspect` sees that
  // the selection has changed.
  function cancel(): void {
    selection.value = null;
    preflight.value = null;
  }

  // Clears the old preflight together with the change of folder, so that `open` can't go ahead on
  // what was found in another one.
  function hold(chosen: FolderSelection): void {
    const known = reconnected();
    selection.value = chosen;
    preflight.value = null;
    name.value = known?.name ?? chosen.name;
    includeUntracked.value = known?.includeUntracked ?? includeByDefault.value;
  }

  /** Goes on with a folder that the person chose outside of the window. */
  async function take(selectionId: string): Promise<void> {
    error.value = null;
    try {
      // Inspected before it is held, so a failure here leaves an earlier selection as it was.
      const found = await folders.inspect(selectionId);
      hold({ selectionId, path: found.path, name: found.name });
      review(found);
    } catch (reason) {
      error.value = failureMessage(reason, "The folder could not be inspected.");
    }
  }

  async function choose(): Promise<void> {
    // A folder that is already held blocks the next choice until `cancel` lets go of it.
    if (choosing.value || selection.value) return;
    choosing.value = true;
    error.value = null;
    try {
      const chosen = await folders.choose();
      if (!chosen) return;
      hold(chosen);
    } catch (reason) {
      error.value = failureMessage(reason, "The folder could not be chosen.");
    } finally {
      choosing.value = false;
    }
    // Stands after the `finally`, so `choosing` is false again while the inspection runs.
    if (selection.value) await inspect(selection.value);
  }

  async function inspect(chosen: FolderSelection): Promise<void> {
    try {
      const found = await folders.inspect(chosen.selectionId);
      // Otherwise it was given up, or there is another folder by now.
      if (selection.value === chosen) review(found);
    } catch (reason) {
      // A late failure of a folder that was given up must not show up beside the next one.
      if (selection.value === chosen) error.value = failureMessage(reason, "The folder could not be inspected.");
    }
  }

  function review(found: FolderPreflight): void {
    const { reopeningProject } = found;
    if (reopeningProject && !reconnected()) {
      // The name can be edited while the inspection runs. If the folder is "shop" and the field
      // still says "shop", the earlier project's name replaces it; anything else that was typed
      // stays.
      if (name.value === selection.value?.name) name.value = reopeningProject.name;
      includeUntracked.value = reopeningProject.includeUntracked;
    }
    preflight.value = found;
  }

  async function open(): Promise<void> {
    const chosen = selection.value;
    if (!chosen || !preflight.value || opening.value || nameError.value) return;
    opening.value = true;
    error.value = null;
    // What a project has already says nothing about others.
    const isChosen = includeUntracked.value !== preflight.value.reopeningProject?.includeUntracked;
    try {
      const known = reconnected();
      // Reconnecting sends neither the name nor the choice about untracked files.
      const project = known
        ? await folders.reconnect(known.id, chosen)
        : await folders.open(chosen, {
            includeUntracked: asksForUntracked.value ? includeUntracked.value : true,
            name: name.value.trim(),
          });
      // Has to come before `cancel`, which clears the preflight and with it `asksForUntracked`. A
      // reopened project that had `true` and keeps it leaves the default alone; switching it to
      // `false` changes the default too.
      if (!known && asksForUntracked.value && isChosen) includeByDefault.value = includeUntracked.value;
      cancel();
      onOpened(project);
    } catch (reason) {
      // The selection and preflight are still held after a failure, so the person can try again.
      error.value = failureMessage(reason, "The folder could not be opened.");
    } finally {
      opening.value = false;
    }
  }

  return {
    choosing,
    opening,
    /** The folder that waits for the person's yes. */
    selection: shallowReadonly(selection),
    preflight: shallowReadonly(preflight),
    name,
    nameError,
    includeUntracked,
    asksForUntracked,
    untrackedCount,
    error,
    choose,
    take,
    open,
    cancel,
  };
}
