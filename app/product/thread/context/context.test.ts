import { expect, test } from "vitest";
import type { RunContextManifest } from "#shared/product/run-context.ts";
import { compactionText, contextSegments, entryLabel } from "./context-composition.ts";

const entry = { source: "thread-history", role: "user", tokens: 0, promptPreview: null, native: 0 } as const;
const manifest = (fields: Partial<RunContextManifest>): RunContextManifest => ({
  version: 1,
  capturedAt: "",
  engineId: "",
  model: "",
  contextWindow: null,
  inputBudget: null,
  estimatedTokens: { total: 9_040, systemPrompt: 9_000, context: 0, freshFiles: 0, prompt: 40 },
  systemPromptBlocks: [],
  entries: [],
  compaction: null,
  ...fields,
});

test("a small prompt beside a large system prompt can still be seen", () => {
  expect(contextSegments(manifest({})).map(({ key, width }) => [key, width])).toEqual([
    ["system", "99.56%"],
    ["prompt", "0.60%"],
  ]);
  const estimatedTokens = { total: 500, systemPrompt: 0, context: 500, freshFiles: 0, prompt: 0 };
  const entries = [{ ...entry, source: "compaction-summary", tokens: 500 }];
  expect(contextSegments(manifest({ estimatedTokens, entries })).map(({ key }) => key)).toEqual(["summary"]);
});

const folded = ["a", "a", "b", "b", "c", "c"].map((runId) => ({ ...entry, runId }));
test.each([
  [
    { forcedCount: 2, summarized: true },
    "6 messages (3 earlier turns) were folded into a rewritten rolling summary: 2 because they slid past the replay window, the rest to fit the model's input budget.",
  ],
  [{ forcedCount: 6, summarized: true }, /^3 earlier turns slid past the replay window .* and were folded/],
  [
    { droppedCount: 1_200, forcedCount: 0, summarized: true },
    /^The history was over the model's input budget, so the oldest 1,200 messages/,
  ],
  [
    { forcedCount: 0, summarized: false, dropReason: "no model" },
    "6 messages (3 earlier turns) had to be left out and could not be summarized (no model).",
  ],
])("turns that did not fit are accounted for: %j", (compaction, text) => {
  expect(compactionText(manifest({ compaction: { droppedCount: 6, folded, ...compaction } }))).toEqual(
    typeof text === "string" ? text : expect.stringMatching(text),
  );
});

test.each([
  [{ role: "user", promptPreview: "Look" }, "Look"],
  [{ role: "assistant", native: 3 }, "Earlier reply, with its tool activity"],
  [{ role: "assistant", source: "forked-thread-history" }, "Inherited reply (parent thread)"],
] as const)("%j is called %s", (fields, label) => {
  expect(entryLabel({ ...entry, ...fields })).toBe(label);
});
