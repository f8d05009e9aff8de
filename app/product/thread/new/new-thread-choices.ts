/*
 * Gathers the choices for a new thread into the shape that the composer works with, and boils them
 * down to what the start needs. Mode and model come from the stored defaults, delivery settings
 * from the repository of the current project. The composer changes the refs through the setters,
 * and `settled` reads them when the thread is about to start.
 */
import { shallowRef } from "vue";
import { DEFAULT_LOCAL_THREAD_SETTINGS } from "#shared/product/delivery-settings.ts";
import type { ComposerChoices } from "../../conversation/composer/choices/composer-choices.ts";
import { useRepositorySettings } from "../../shell/base/status/repository-settings.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import { useNewThreadComposerDefaults } from "./composer-defaults.ts";
import type { NewThread } from "./new-thread-starter.ts";

/** How a new thread is to work, beginning with what the person chose for the last one. */
export function useNewThreadChoices(projectId: () => string | null) {
  const { composer, identity, models, preferences } = useProductServices();
  // `persist` is left at its default, so a mode or model chosen here is also written to the
  // preferences.
  const { selection, modeSetting } = useNewThreadComposerDefaults(preferences, models, {
    scopeKey: () => identity.scopeKey.value,
  });
  const { modes } = composer.open().options;
  const runSettings = shallowRef<ComposerChoices["runSettings"]["value"]>(null);
  // The project is read through a function, so the settings can follow a change of project;
  // without one there is no repository to ask for.
  const repository = useRepositorySettings(() => {
    const id = projectId();
    return id === null ? null : { projectId: id };
  });

  const choices: ComposerChoices = {
    selection,
    setSelection(next) {
      selection.value = next;
    },
    modes,
    mode: modeSetting,
    setMode(mode) {
      modeSetting.value = mode;
    },
    runSettings,
    setRunSettings(settings) {
      runSettings.value = settings;
    },
    repository,
  };

  return {
    choices,
    /** What the thread's start is told of them; null when no model is ready. */
    async settled(): Promise<Pick<NewThread, "modelSelection" | "modeSetting" | "deliverySettings"> | null> {
      // The thread keeps its model however often its start is repeated.
      const modelSelection = selection.value.kind === "model" ? selection.value : await models.defaultManualSelection();
      if (!modelSelection) return null;
      const { autoCommit, prAutoCreate } = repository.settings.value;
      // Delivery settings are sent only when they differ from the defaults. If just one of the two
      // differs, both go along.
      const isUsual =
        autoCommit === DEFAULT_LOCAL_THREAD_SETTINGS.autoCommit &&
        prAutoCreate === DEFAULT_LOCAL_THREAD_SETTINGS.prAutoCreate;
      return {
        modelSelection,
        modeSetting: modeSetting.value,
        ...(!isUsual && { deliverySettings: { autoCommit, prAutoCreate } }),
      };
    },
  };
}
