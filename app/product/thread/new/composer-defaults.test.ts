import { expect, test, vi } from "vitest";
import { computed, effectScope, nextTick, ref, shallowRef } from "vue";
import { type ConversationPreferences, type ConversationPreferencesPatch, DEFAULT_PREFERENCES } from "#ipc/app.ts";
import type { ManualModelSelection, ModelSelection } from "#shared/product/model-selection.ts";
import { useNewThreadComposerDefaults } from "./composer-defaults.ts";

const model = (engineId: string): ManualModelSelection => ({ kind: "model", engineId });
const auto: ModelSelection = { kind: "auto" };

function open(
  stored: Partial<ConversationPreferences> = {},
  options: Parameters<typeof useNewThreadComposerDefaults>[2] = {},
) {
  const conversation = shallowRef({ ...DEFAULT_PREFERENCES, ...stored });
  const patches: ConversationPreferencesPatch[] = [];
  const patchConversation = async (patch: ConversationPreferencesPatch) => {
    patches.push(patch);
    // A shallow ref reacts only when its value is replaced, hence the new object. There is no
    // await before this, so a patch is recorded and applied within the call itself.
    conversation.value = Object.assign({}, conversation.value, patch);
  };
  // Stays pending until a test resolves it, which lets a test act before the first ready model is
  // known.
  const ready = Promise.withResolvers<ManualModelSelection | null>();
  /** Changes with every AI that answers. */
  const answered = shallowRef<null[]>([]);
  const models = {
    automatic: null,
    // Only the length of the list counts: each null becomes one option that is ready.
    options: () => computed(() => answered.value.map(() => ({ availability: { state: "ready" } }) as never)),
    defaultManualSelection: vi.fn(() => ready.promise),
  };
  // The scope stands in for a component, so that watchers and computed values have an owner.
  const defaults = effectScope().run(() =>
    useNewThreadComposerDefaults({ conversation, patchConversation } as never, models, options),
  )!;
  /** Another window or the settings change the default. */
  const change = async (patch: ConversationPreferencesPatch) => {
    // Written directly and not through patchConversation, so the patches hold only what the
    // composable itself stored. The tick lets its watchers run.
    conversation.value = Object.assign({}, conversation.value, patch);
    await nextTick();
  };
  return { ...defaults, answered, models, patches, change, ready };
}

test("a new thread begins with what was chosen last, and follows it until the person chooses", async () => {
  const { selection, modeSetting, patches, change, reseed } = open({ defaultModelSelection: model("codex:a") });
  expect([selection.value, modeSetting.value]).toEqual([model("codex:a"), "auto"]);
  await change({ defaultModeSetting: "planning", defaultModelSelection: model("codex:b") });
  expect([selection.value, modeSetting.value]).toEqual([model("codex:b"), "planning"]);
  // Following a changed default must not write it back.
  expect(patches).toEqual([]);

  modeSetting.value = "asking";
  selection.value = auto;
  // Choosing auto also stores the model it replaces, here codex:b, as the last manual one.
  expect(patches).toEqual([
    { defaultModeSetting: "asking" },
    { defaultModelSelection: auto, lastManualModelSelection: model("codex:b") },
  ]);
  await change({ defaultModeSetting: "planning", defaultModelSelection: model("codex:c") });
  expect([selection.value, modeSetting.value]).toEqual([auto, "asking"]);
  // Without options a reseed takes up the stored model but leaves the chosen mode alone; the mode
  // returns to its default only when asked for.
  reseed();
  expect([selection.value, modeSetting.value]).toEqual([model("codex:c"), "asking"]);
  reseed({ mode: true });
  expect(modeSetting.value).toBe("planning");
});

test("effort and speed belong to the chosen model", () => {
  const { selection, engineId, reasoningLevel, speed } = open({
    defaultModelSelection: { ...model("codex:a"), reasoningLevel: "high" },
  });
  expect([engineId.value, reasoningLevel.value, speed.value]).toEqual(["codex:a", "high", "standard"]);
  speed.value = "fast";
  expect(selection.value).toEqual({ ...model("codex:a"), reasoningLevel: "high", speed: "fast" });
  // The new selection replaces the old one whole, so the high effort and fast speed of codex:a do
  // not pass to codex:b.
  selection.value = model("codex:b");
  expect([engineId.value, reasoningLevel.value, speed.value]).toEqual(["codex:b", "auto", "standard"]);
});

test("the first model that is ready stands in, is not kept, and gives way to what the person chose meanwhile", async () => {
  const idle = open();
  idle.ready.resolve(model("codex:first"));
  await expect.poll(() => idle.selection.value).toEqual(model("codex:first"));
  await idle.change({ defaultModeSetting: "planning" });
  expect([idle.selection.value, idle.patches]).toEqual([model("codex:first"), []]);

  const busy = open();
  // The choice comes while the first ready model is still awaited, so the late answer has to be
  // dropped.
  busy.selection.value = model("codex:mine");
  busy.ready.resolve(model("codex:first"));
  await nextTick();
  expect(busy.selection.value).toEqual(model("codex:mine"));
});

test("a linked selection is the caller's, and nothing is kept that should not be", async () => {
  const linkedSelection = ref<ModelSelection>(model("codex:linked"));
  const { selection, patches, change, reseed } = open({}, { linkedSelection, persist: false });
  // Neither a changed default nor a reseed may touch a selection that the caller owns.
  await change({ defaultModelSelection: model("codex:other") });
  reseed();
  expect(selection.value).toEqual(model("codex:linked"));
  selection.value = model("codex:next");
  expect(linkedSelection.value).toEqual(model("codex:next"));
  expect(patches).toEqual([]);
});

test("an AI that answers later and comes first takes the place of what stood in, not of what was chosen", async () => {
  const { answered, change, models, ready, selection } = open();
  ready.resolve(model("claude-code:quick"));
  await expect.poll(() => selection.value).toEqual(model("claude-code:quick"));
  // The new answer is set before the list grows, because the growing list is what makes the
  // composable ask again.
  models.defaultManualSelection.mockResolvedValue(model("codex:slow"));
  answered.value = [null];
  await expect.poll(() => selection.value).toEqual(model("codex:slow"));

  // The stored default now names the very model that stood in. From here on it counts as chosen,
  // so codex:slower must not replace it.
  await change({ defaultModelSelection: model("codex:slow") });
  models.defaultManualSelection.mockResolvedValue(model("codex:slower"));
  answered.value = [null, null, null];
  // That nothing changes cannot be polled for, so two ticks give a wrong replacement time to show.
  await nextTick();
  await nextTick();
  expect(selection.value).toEqual(model("codex:slow"));

  // A choice made here, unlike one arriving from the preferences, must hold in the same way when
  // the list changes again.
  selection.value = model("claude-code:quick");
  answered.value = [null, null];
  await nextTick();
  expect(selection.value).toEqual(model("claude-code:quick"));
});
