/*
 * Loads, shows and changes the settings for committing and proposing a thread's work. A watcher
 * reloads whenever the content of the target changes, and a counter of loads marks answers that
 * belong to an earlier target. Changes to a thread go through the service, while those to a
 * project stay in the page. The host has to provide the service under the key before the
 * composable is used.
 */
import { computed, type InjectionKey, inject, type MaybeRefOrGetter, type Ref, ref, toValue, watch } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { toast } from "#kit/toast.ts";
import {
  DEFAULT_LOCAL_THREAD_SETTINGS,
  type LocalThreadSettings,
  type LocalThreadSettingsTarget,
  type LocalThreadSettingsView,
} from "#shared/product/delivery-settings.ts";
import { callOperation } from "../call-operation.ts";
import { failureMessage } from "./failure-message.ts";

export type RepositorySettingsService = {
  load(target: LocalThreadSettingsTarget): Promise<LocalThreadSettingsView>;
  /**
   * Takes the changed settings alone and answers with the full set, which then replaces what is
   * shown.
   */
  save(threadId: string, patch: Partial<LocalThreadSettings>): Promise<LocalThreadSettings>;
};

export const repositorySettingsKey: InjectionKey<RepositorySettingsService> = Symbol("tarn-local.repository-settings");

export function createRepositorySettings(bridge: Pick<WindowBridge, "invoke">): RepositorySettingsService {
  return {
    load: (target) => callOperation(bridge, "threads.getSettings", target),
    save: (threadId, patch) => callOperation(bridge, "threads.updateSettings", { threadId, patch }),
  };
}

export type RepositorySettings = {
  settings: Readonly<Ref<LocalThreadSettings>>;
  update(patch: Partial<LocalThreadSettings>): Promise<void>;
  /** A text is the reason. */
  commitDisabled: Readonly<Ref<string | boolean>>;
  prDisabled: Readonly<Ref<string | boolean>>;
};

/** Whether a thread's turns are committed and proposed by themselves; for a project, the choice for its next thread. */
export function useRepositorySettings(
  target: MaybeRefOrGetter<LocalThreadSettingsTarget | null | undefined>,
): RepositorySettings {
  // Works where an injection context is active, such as in a component's setup or inside
  // `app.runWithContext`.
  const service = inject(repositorySettingsKey);
  if (!service) throw new Error("The repository settings are not installed: the host must provide them at app setup.");

  const settings = ref({ ...DEFAULT_LOCAL_THREAD_SETTINGS });
  const commitUnavailable = ref<string | null>(null);
  const prUnavailable = ref<string | null>(null);
  const saving = ref(false);
  // The number of the latest load. An answer is applied if its own number is still this one; a
  // save notes it too.
  let loads = 0;

  // One text stands for both controls unless a second is given; an explicit null for `pr` is kept
  // and means available.
  function showUnavailable(commit: string | null, pr = commit): void {
    commitUnavailable.value = commit;
    prUnavailable.value = pr;
  }

  async function load(next: LocalThreadSettingsTarget | null | undefined): Promise<void> {
    // Counted before the check for a target, so that clearing the target also outdates a load
    // still under way.
    const current = ++loads;
    if (!next) return showUnavailable("Choose a folder first.");
    showUnavailable("Loading repository settings…");
    try {
      const view = await service!.load(next);
      if (current !== loads) return;
      // For a project the choice in the page stays; its view tells just what is unavailable.
      if ("threadId" in next) settings.value = view.settings;
      showUnavailable(view.commitUnavailable, view.prUnavailable);
    } catch (error) {
      if (current === loads) showUnavailable(failureMessage(error, "Could not load thread settings."));
    }
  }
  // At once, so that a change never goes to a target whose settings are not shown. The same one may come as another object.
  watch(
    () => JSON.stringify(toValue(target)),
    () => load(toValue(target)),
    { immediate: true, flush: "sync" },
  );

  async function update({ autoCommit, prAutoCreate }: Partial<LocalThreadSettings>): Promise<void> {
    const { value: shown } = settings;
    const changes: Partial<LocalThreadSettings> = {};
    // Drops what is already shown or cannot be had. While a load runs, both reasons are set, so no
    // change passes.
    if (autoCommit !== undefined && autoCommit !== shown.autoCommit && !commitUnavailable.value) {
      changes.autoCommit = autoCommit;
    }
    if (prAutoCreate !== undefined && prAutoCreate !== shown.prAutoCreate && !prUnavailable.value) {
      changes.prAutoCreate = prAutoCreate;
    }
    // Read once, before waiting, so that the save goes to the thread shown at the time of the
    // call.
    const changed = toValue(target);
    // A change during a save is ignored and not kept for later.
    if (Object.keys(changes).length === 0 || saving.value || !changed) return;
    if ("projectId" in changed) {
      settings.value = { ...shown, ...changes };
      return;
    }

    saving.value = true;
    const current = loads;
    try {
      const saved = await service!.save(changed.threadId, changes);
      // If the target changed meanwhile, the save itself stands but its answer is not shown under
      // the new target.
      if (current === loads) settings.value = saved;
    } catch (error) {
      toast.error(failureMessage(error, "Could not save thread settings."));
    } finally {
      saving.value = false;
    }
  }

  // A reason comes before the saving state: with no reason, which is null, a control is disabled
  // exactly while a save runs.
  return {
    settings,
    update,
    commitDisabled: computed(() => commitUnavailable.value ?? saving.value),
    prDisabled: computed(() => prUnavailable.value ?? saving.value),
  };
}
