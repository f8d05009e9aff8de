/*
 * The contract between a composer and whoever keeps the choices for its next prompt. Values come
 * as read-only refs and change through the setters, so the keeper can store a change or ignore it.
 */
import type { Ref } from "vue";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ThreadRunSettingsInput } from "#shared/product/run-settings.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import type { RepositorySettings } from "../../../shell/base/status/repository-settings.ts";
import type { ModeOption } from "../../../shell/services/capabilities/composer-modes.ts";

/** How the next prompt is to be worked on, as its composer shows and changes it. */
export type ComposerChoices = {
  selection: Readonly<Ref<ModelSelection>>;
  setSelection(selection: ModelSelection): void;
  modes: Readonly<Ref<readonly ModeOption[]>>;
  mode: Readonly<Ref<ThreadModeSetting>>;
  /**
   * May leave `mode` as it was: useThreadMode ignores a mode that is unavailable or not listed.
   */
  setMode(mode: ThreadModeSetting): void;
  runSettings: Readonly<Ref<ThreadRunSettingsInput | null>>;
  setRunSettings(settings: ThreadRunSettingsInput | null): void;
  repository: RepositorySettings;
};
