/*
 * Holds what the pickers of a new thread show and change: mode, model, engine, reasoning level and
 * speed. Values start from the stored preferences, or from a selection that the caller links, and
 * later changes to the preferences reach them through watchers. Choices go the other way, through
 * `patchConversation`, unless `persist` is off. Engine, reasoning level and speed have no store of
 * their own while a model is selected, but are read from the selection and written back into it.
 */
import { computed, type Ref, ref, shallowRef, watch } from "vue";
import type { ConversationPreferencesPatch } from "#ipc/app.ts";
import type { ModelSpeed, ReasoningLevel } from "#shared/product/model-effort.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import { type ReadyModels, useFirstReadyModel } from "../../conversation/composer/choices/first-ready-model.ts";
import { personalChoice } from "../../conversation/composer/choices/personal-choice.ts";
import type { ProductServices } from "../../shell/services/host/local-services.ts";

type DefaultsOptions = {
  /** What the person chooses here is what the next new thread starts with. */
  persist?: boolean;
  /** A selection that the caller owns. */
  linkedSelection?: Ref<ModelSelection> | undefined;
  fallbackModeSetting?: ThreadModeSetting;
  scopeKey?: () => string | null;
};

type Effort = { engineId: string; reasoningLevel: ReasoningLevel; speed: ModelSpeed };

/** The mode and the model of a new thread: what the person chose last time, until they choose something else. */
export function useNewThreadComposerDefaults(
  { conversation, patchConversation }: Pick<ProductServices["preferences"], "conversation" | "patchConversation">,
  models: ReadyModels,
  { persist = true, linkedSelection, fallbackModeSetting = "auto", scopeKey = () => null }: DefaultsOptions = {},
) {
  const keep = (patch: ConversationPreferencesPatch) => persist && void patchConversation(patch);

  const storedMode = computed(() => conversation.value.defaultModeSetting ?? fallbackModeSetting);
  const mode = personalChoice(ref(storedMode.value), (defaultModeSetting) => keep({ defaultModeSetting }));
  watch(storedMode, (stored) => mode.follow(stored));

  const storedSelection = computed((): ModelSelection => conversation.value.defaultModelSelection ?? { kind: "auto" });
  const selection = personalChoice<ModelSelection>(linkedSelection ?? shallowRef(storedSelection.value), (next) => {
    const stored = storedSelection.value;
    if (isSame(next, stored)) return;
    // The new selection comes first. Going from a model to `auto` finds the stored model instead,
    // so the model that was left is still remembered as the last manual one.
    const lastManual = [next, stored].find(({ kind }) => kind === "model");
    keep({ defaultModelSelection: next, ...(lastManual && { lastManualModelSelection: lastManual }) });
  });
  // With nothing stored, the computed builds a new `{ kind: "auto" }` at each change, which counts
  // as changed by identity. Comparing contents keeps such a change from touching the selection.
  watch(storedSelection, (stored, before) => {
    // The other preferences change as well.
    if (!linkedSelection && !isSame(stored, before)) selection.follow(stored);
  });

  /** What the pickers show while something else picks the model. */
  const unused = shallowRef<Effort>({ engineId: "", reasoningLevel: "auto", speed: "standard" });
  const effort = computed((): Effort => {
    const current = selection.value.value;
    if (current.kind !== "model") return unused.value;
    const { engineId, reasoningLevel = "auto", speed = "standard" } = current;
    return { engineId, reasoningLevel, speed };
  });
  const part = <Name extends keyof Effort>(name: Name) =>
    computed({
      get: () => effort.value[name],
      set(value: Effort[Name]) {
        // The whole effort is written, defaults included: setting the engine to "b" on `{ kind:
        // "model", engineId: "a" }` stores "b" with reasoning level "auto" and speed "standard".
        const next = { ...effort.value, [name]: value };
        if (selection.value.value.kind === "model") selection.value.value = { kind: "model", ...next };
        else unused.value = next;
      },
    });

  useFirstReadyModel(selection, models);

  function reseed({ mode: withMode = false } = {}): void {
    if (withMode) mode.reset(storedMode.value);
    // A linked selection belongs to the caller, so the stored one is not put in its place.
    if (linkedSelection) selection.forget();
    else selection.reset(storedSelection.value);
  }
  // A change of scope leaves the mode alone, as `withMode` is false by default.
  watch(scopeKey, () => reseed());

  return {
    selection: selection.value,
    engineId: part("engineId"),
    reasoningLevel: part("reasoningLevel"),
    speed: part("speed"),
    modeSetting: mode.value,
    /** Forgets what the person changed here; with `mode` also the mode. */
    reseed,
  };
}

/**
 * Compares by JSON text, so the order of the fields counts.
 */
const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
