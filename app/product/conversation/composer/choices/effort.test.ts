/*
 * Pins down how a chosen model, its effort and its speed are carried over and put into words, and
 * how a long option list is cut to a window. The model cases call plain functions; the list cases
 * drive useWindowedOptionList with a fixed anchor and, in the last one, a bare object in place of
 * the scrolled element.
 */
import { expect, test } from "vitest";
import { nextTick, ref } from "vue";
import { useWindowedOptionList } from "#kit/windowed-options.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ModelOption } from "../../../shell/services/providers/model-options.ts";
import { modelStatus, selectModel } from "./effort.ts";
import { fastModeAvailability } from "./fast-mode.ts";

test.each([
  ["anthropic", "claude-opus-4-8", true],
  ["Anthropic", "claude-opus-5", true],
  ["anthropic", "claude-opus-4-7", false],
  ["anthropic", "claude-sonnet-5", false],
  ["openai", "gpt-5", true],
  ["custom-openai", "qwen3:4b", false],
])("%s works fast on %s: %s", (provider, modelId, supported) => {
  expect(fastModeAvailability({ provider, modelId }).supported).toBe(supported);
});

// Both options claim the level "high", yet only the first keeps it: reasoningOf drops levels that
// localLeadReasoning would not pass on for the engine. Speed goes by provider, and "claude" is not
// one that fastModeAvailability knows, so "fast" is lost there. Values that fall back to "auto" or
// "standard" are left out of the selection.
test("another model takes over the effort and speed that its runs get", () => {
  const model = (value: string, provider: string) =>
    ({
      value,
      provider,
      modelId: "claude-opus-5",
      reasoningCapability: { status: "supported", control: "effort", levels: ["auto", "high"], source: "curated" },
    }) as unknown as ModelOption;
  const before: ModelSelection = { kind: "model", engineId: "y", reasoningLevel: "high", speed: "fast" };
  const selected = (option: ModelOption) => selectModel(option, before);
  expect(selected(model("claude-code:opus", "claude"))).toEqual({
    kind: "model",
    engineId: "claude-code:opus",
    reasoningLevel: "high",
  });
  expect(selected(model("api:anthropic/x", "anthropic"))).toEqual({
    kind: "model",
    engineId: "api:anthropic/x",
    speed: "fast",
  });
});

// Without a label, the name is what follows the last slash of the engine id. "Codex: GPT-5
// (preview)" loses its provider and its remark; "qwen3:4b" stays whole because no space follows
// its colon.
test.each<[ModelSelection, string | null, string]>([
  [{ kind: "auto" }, null, "Choose a model"],
  [{ kind: "model", engineId: "codex:gpt-5" }, "Codex: GPT-5 (preview)", "GPT-5 · Auto"],
  [{ kind: "model", engineId: "codex:gpt-5" }, "Codex · gpt-5", "gpt-5 · Auto"],
  // A colon can be part of a name.
  [{ kind: "model", engineId: "custom-openai/qwen3:4b" }, "qwen3:4b", "qwen3:4b · Auto"],
  [{ kind: "model", engineId: "api:openai/gpt-5", reasoningLevel: "high", speed: "fast" }, null, "gpt-5 · High · Fast"],
])("%j reads %j", (selection, label, expected) => expect(modelStatus(selection, () => label)).toBe(expected));

// Ten options are drawn: anchor 30 gives 25 to 35, while 2 stops at the list's beginning. No
// option has the index -1, and the window then starts at 0.
test.each([
  [30, [25, 35]],
  [2, [0, 10]],
  [-1, [0, 10]],
])("a list of 35 begins around option %i", (anchor, expected) => {
  const { start, end, reset } = useWindowedOptionList(
    ref(Array.from({ length: 35 }, (_, index) => index)),
    () => anchor,
    () => null,
  );
  reset();
  expect([start.value, end.value]).toEqual(expected);
});

test("rows in view stay where they are while others are drawn above them", async () => {
  const ROW = 28;
  const element = { scrollTop: 0, clientHeight: 100, scrollHeight: 0 };
  const list = useWindowedOptionList(
    ref(Array.from({ length: 35 }, (_, index) => index)),
    () => 25,
    () => element as HTMLElement,
  );
  // Grows with the rows drawn, as a real element would. Ten more rows above make it 280 taller,
  // and scrollTop has to move by as much.
  Object.defineProperty(element, "scrollHeight", { get: () => list.visible.value.length * ROW });
  list.reset();
  await nextTick();
  await list.fill();
  expect([list.start.value, list.end.value, element.scrollTop]).toEqual([10, 30, 10 * ROW]);
});
