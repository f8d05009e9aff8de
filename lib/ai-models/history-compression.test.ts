/*
 * Checks how the earlier part of a conversation is chosen and replaced by one summary message, and
 * how a model is judged able to see images. A failed summary gives null and a reported reason, not
 * an exception.
 */
import { expect, test } from "vitest";
import { estimateMessageTokens, forcedHeadCount, summarizeDroppedSlice } from "./history-compression.ts";
import { resolveVisionCapability } from "./vision.ts";

const slice = [{ role: "user" as const, text: "Hello" }];

test("all up to the last message that did not fit is summarized", () => {
  const overflow = { source: "thread-history-overflow" };
  // The last marked message is at index 3, so four are kept, with the unmarked ones between.
  // Without a mark the index is -1 and the count 0.
  expect(forcedHeadCount([{}, overflow, {}, overflow, {}])).toBe(4);
  expect(forcedHeadCount([{}, { source: "thread-history" }])).toBe(0);
  expect(estimateMessageTokens({ text: "Hello" })).toBe(6);
});

test("dropped messages become one, or none with the reason why", async () => {
  const reasons: string[] = [];
  const summarized = (summarize: () => Promise<string>, of = slice) =>
    summarizeDroppedSlice({ slice: of, summarize, onError: (reason) => reasons.push(reason) });
  expect(await summarized(async () => " They greeted. ")).toEqual({
    role: "user",
    text: "[earlier in conversation, summarized]\nThey greeted.",
    source: "compaction-summary",
  });
  expect(await summarized(async () => " ")).toBeNull();
  expect(await summarized(() => Promise.reject(new Error("No model.")))).toBeNull();
  // An empty slice returns before the summarizer is called, so its error never arises and only two
  // reasons are collected.
  expect(await summarized(() => Promise.reject(new Error("Not asked.")), [])).toBeNull();
  expect(reasons).toEqual(["summarizer returned an empty summary", "summarizer error: No model."]);
});

test.each([
  ["llama3.2:3b", undefined, false],
  ["qwen3-vl:8b", undefined, true],
  ["openai/gpt-5.4", undefined, true],
  ["solo1", undefined, false],
  ["claude-opus-5", false, false],
  ["unheard-of", true, true],
])("%s, said to see images: %s, does: %s", (modelId, image, sees) => {
  // A stated capability wins over the model id, which decides only when it is undefined.
  expect(resolveVisionCapability({ capabilities: { input: { image } } }, modelId)).toBe(sees);
});
