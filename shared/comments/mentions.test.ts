/*
 * Checks that handles made from model ids are found again in text, and where an "@" does not
 * count.
 */
import { expect, test } from "vitest";
import { modelMentionHandle, parseMentionHandles } from "./mentions.ts";

test.each([
  ["GPT-5.2 mini", "gpt-5-2-mini"],
  ["--qwen3:8b--", "qwen3-8b"],
  ["m".repeat(90), "m".repeat(80)],
])("%s is mentioned as %s", (modelId, handle) => {
  expect(modelMentionHandle(modelId)).toBe(handle);
  expect(parseMentionHandles(`Ask @${handle}.`)).toEqual([handle]);
});

test("only prose mentions somebody, each once", () => {
  const text = [
    "@writer and @Writer, not me@example.com, a/@path or `@code`",
    "```\n@fenced\n```\n~~~\n@tildes\n~~~",
    "[link](https://example.com/@target) https://example.com/?to=@address (@reviewer)",
  ].join("\n");
  expect(parseMentionHandles(text)).toEqual(["writer", "reviewer"]);
});
