import { expect, test } from "vitest";
import { localLeadReasoning } from "./local-lead-reasoning.ts";

test.each([
  ["claude-code:sonnet", "high", "high"],
  ["claude-code:opus[1m]", "ultracode", "ultracode"],
  ["claude-code:haiku", "ultracode", null],
  ["claude-code:haiku", "minimal", null],
  ["claude-code:sonnet", undefined, null],
  ["claude-code:hosted/sonnet", "high", null],
  ["claude-code:", "high", null],
  ["codex:gpt", "high", null],
  ["", "high", null],
] as const)("%s asked for %s reasons at %s", (engineId, reasoningLevel, effective) => {
  expect(localLeadReasoning({ engineId, reasoningLevel })).toMatchObject({
    requested: reasoningLevel ?? "auto",
    effective,
    resolution: effective ? "explicit" : "provider-default",
  });
});
