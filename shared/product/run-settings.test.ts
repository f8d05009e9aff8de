/*
 * Covers how stored run settings are read, when they count as default, and which model reviews
 * code. Reading and comparing are tested apart because they treat gaps differently: the parser
 * fills in orchestration defaults, while the default check also takes settings that were not
 * parsed. The last test belongs to the reasoning levels of a model.
 */
import { expect, test } from "vitest";
import { reasoningCapabilitySchema } from "./model-effort.ts";
import {
  getCodeReviewModelOverride,
  isDefaultRunSettings,
  parseThreadRunSettings,
  type ThreadRunSettingsInput,
} from "./run-settings.ts";

// One bad field, such as 6 implementers or an advisor without `enabled`, turns the whole record
// into null. A retired voice is the exception: it becomes null and leaves brevity alone. Unknown
// keys are dropped.
test.each<[raw: unknown, read: unknown]>([
  [undefined, null],
  [null, null],
  ["orchestrated", null],
  [{}, {}],
  [{ orchestration: {} }, { orchestration: { strategy: "direct", maxParallelImplementers: 3 } }],
  [{ orchestration: { strategy: null } }, { orchestration: { strategy: "direct", maxParallelImplementers: 3 } }],
  [{ orchestration: { maxParallelImplementers: 6 } }, null],
  [{ orchestration: { strategy: "swarm" } }, null],
  [{ advisor: { inspectCode: true } }, null],
  [
    { narrationVoice: "retired", brevity: "terse" },
    { narrationVoice: null, brevity: "terse" },
  ],
  [{ reviewerModelId: "m", unheardOf: 1 }, { reviewerModelId: "m" }],
])("stored run settings %j read as %j", (raw, read) => {
  expect(parseThreadRunSettings(raw)).toEqual(read);
});

// Spelling out a default counts the same as leaving it out.
test.each<ThreadRunSettingsInput | null>([
  null,
  {},
  { orchestration: {} },
  { orchestration: { strategy: "direct", maxParallelImplementers: 3, roleModels: { explorer: "" } } },
  { codeReviewReasoning: { explorer: "auto" }, codeReviewSpeed: { reviewer: "standard" } },
  { advisor: { enabled: false } },
  { brevity: "standard" },
  { narrationVoice: "natural", narrationTone: "product-demo" },
])("%j changes nothing", (settings) => {
  expect(isDefaultRunSettings(settings)).toBe(true);
});

// Each row departs from the defaults in one respect. Two are easy to miss: an advisor that is
// switched off still holds choices, and `usePersonalVoice: false` is a choice in itself.
test.each<ThreadRunSettingsInput>([
  { reviewerModelId: "m" },
  { codeReviewModels: { explorer: "m" } },
  { codeReviewReasoning: { reviewer: "off" } },
  { codeReviewSpeed: { review_verifier: "fast" } },
  { advisor: { enabled: false, inspectCode: true } },
  { advisor: { enabled: false, modelId: "m" } },
  { orchestration: { strategy: "guide" } },
  { orchestration: { maxParallelImplementers: 1 } },
  { orchestration: { roleSpeed: { verifier: "fast" } } },
  { orchestration: { delegateReasoning: "high" } },
  { brevity: "detailed" },
  { usePersonalVoice: false },
  { narrateRecordings: true },
  { narrationTone: "concise" },
])("%j changes something", (settings) => {
  expect(isDefaultRunSettings(settings)).toBe(false);
});

test("the older reviewer pin holds for the reviewer alone, until a new one is set", () => {
  const older = { reviewerModelId: "x" };
  expect(getCodeReviewModelOverride(older, "reviewer")).toBe("x");
  expect(getCodeReviewModelOverride(older, "explorer")).toBeNull();
  expect(getCodeReviewModelOverride({ ...older, codeReviewModels: { reviewer: "y" } }, "reviewer")).toBe("y");
  expect(getCodeReviewModelOverride(null, "reviewer")).toBeNull();
});

// The extra brackets are needed because test.each spreads a row's array into arguments; this way
// the list of levels arrives as one.
test.each([[["auto", "high"]], [["high"]], [[]]])("a model without levels of its own refuses %j", (levels) => {
  const read = reasoningCapabilitySchema.safeParse({ status: "unsupported", levels, source: "curated" });
  expect(read.error?.issues[0]?.message).toBe("Auto must be the only level");
});
