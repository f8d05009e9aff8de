/*
 * Runs a table of engine ids and levels through localLeadReasoning and checks the level asked for,
 * the one that takes effect and how it was settled. A null in the third column means that the run
 * falls back to the provider's default instead of failing.
 */
import { expect, test } from "vitest";
import { localLeadReasoning } from "./local-lead-reasoning.ts";

// With "claude-code:haiku" neither "ultracode" nor "minimal" is among the model's levels, so the
// refusal inside becomes null.
test.each([
  ["claude-code:sonnet", "high", "high"],
  ["claude-code:opus[1m]", "ultracode", "ultracode"],
  ["claude-code:haiku", "ultracode", null],
  ["claude-code:haiku", "minimal", null],
  ["claude-code:sonnet", undefined, null],
  ["claude-code:hosted/sonnet", "high", null],
  ["claude-code:", "high", null],
  ["codex:gpt", "high", null],
  ["codex:gpt-5.5", "maximum", "maximum"],
  ["codex:gpt-5.5@other", "high", null],
  ["api:openai/gpt-5", "minimal", "minimal"],
  ["api:google/gemini-3-pro-preview", "off", null],
  ["api:custom-openai/gpt-oss:20b", "high", "high"],
  ["api:custom-openai/qwen3:8b", "high", null],
  ["", "high", null],
] as const)("%s asked for %s reasons at %s", (engineId, reasoningLevel, effective) => {
  expect(localLeadReasoning({ engineId, reasoningLevel })).toMatchObject({
    requested: reasoningLevel ?? "auto",
    effective,
    resolution: effective ? "explicit" : "provider-default",
  });
});
