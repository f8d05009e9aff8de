/*
 * Checks how engine id strings are taken apart and classified. The two agents' parsers are strict
 * and throw, and their exact messages are compared; the classifiers answer with null, false or the
 * family "api" instead. The last test joins both sides, since supportsDirectWorkerControls runs
 * the Claude Code parser and turns its error into false.
 */
import { describe, expect, test } from "vitest";
import { parseClaudeCodeEngineId } from "./claude-code-engine-id.ts";
import { parseCodexEngineId } from "./codex-engine-id.ts";
import {
  MOCK_ENGINE_IDS,
  parseApiEngineId,
  providerOfEngine,
  runEngineFamily,
  supportsDirectWorkerControls,
} from "./engine-id.ts";
import { MARLOW_ENGINE_PREFIX, marlowModelId } from "./marlow-model.ts";

/**
 * The node pattern ignores case, and the id comes back as written. The refusals below replace the
 * leading 4 and 8 of its third and fourth groups, which the pattern restricts.
 */
const NODE = "1B2c3d4e-0000-4000-8000-00000000000f";

describe("a command-line agent's engine id", () => {
  test.each([
    ["claude-code: sonnet \n", { model: "sonnet" }],
    ["claude-code:sonnet[1M]", { model: "sonnet[1M]" }],
    [`claude-code:${NODE}/opus`, { model: "opus", nodeId: NODE }],
    ["claude-code:hosted/opus", { model: "opus", hosted: true }],
    ["claude-code:hosted-api/opus", { model: "opus", hosted: true, apiKey: true }],
  ])("%s", (engineId, engine) => {
    expect(parseClaudeCodeEngineId(engineId)).toEqual(engine);
  });

  test.each([
    ["codex:gpt-5.1", { model: "gpt-5.1" }],
    [`codex:${NODE}/gpt-5.1`, { model: "gpt-5.1", nodeId: NODE }],
  ])("%s", (engineId, engine) => {
    expect(parseCodexEngineId(engineId)).toEqual(engine);
  });

  // The model is checked before the node, so "nowhere/-" fails on "-" although its node is bad
  // too. Only the first slash splits: "hosted/a/b" leaves the model "a/b". An empty node, as in
  // "/opus", still reaches the node check, unlike an id without a slash.
  test.each([
    [parseClaudeCodeEngineId, "codex:a", "invalid Claude Code engine id: codex:a"],
    [parseClaudeCodeEngineId, "claude-code:", "invalid Claude Code model: (empty)"],
    [parseClaudeCodeEngineId, "claude-code:hosted/", "invalid Claude Code model: (empty)"],
    [parseClaudeCodeEngineId, "claude-code:nowhere/-", "invalid Claude Code model: -"],
    [parseClaudeCodeEngineId, "claude-code:hosted/a/b", "invalid Claude Code model: a/b"],
    [parseClaudeCodeEngineId, "claude-code:/opus", "invalid Claude Code Desktop node: (empty)"],
    [parseCodexEngineId, "Codex:a", "invalid Codex engine id: Codex:a"],
    [parseCodexEngineId, "codex:sonnet[1m]", "invalid Codex model: sonnet[1m]"],
    [parseCodexEngineId, "codex:hosted/a", "invalid Codex Desktop node: hosted"],
    [
      parseCodexEngineId,
      `codex:${NODE.replace("-4", "-9")}/a`,
      `invalid Codex Desktop node: ${NODE.replace("-4", "-9")}`,
    ],
    [
      parseCodexEngineId,
      `codex:${NODE.replace("-8", "-c")}/a`,
      `invalid Codex Desktop node: ${NODE.replace("-8", "-c")}`,
    ],
  ])("%o refuses %s", (parse, engineId, message) => {
    // Given an Error, toThrow compares the whole message; a string would pass on a part of it.
    expect(() => parse(engineId)).toThrow(new Error(message));
  });
});

// The three answers can differ for one id. "api:elevenlabs/a" fits the pattern, so its provider is
// "api", but it is not in the catalog and parses to null. The bare Marlow prefix names no model
// and falls through to "ollama", whose prefix it shares.
test.each([
  ["codex:gpt-5.1", "codex", "codex", null],
  ["claude-code:opus", "claude-code", "claude", null],
  [`${MARLOW_ENGINE_PREFIX}qwen`, "api", "marlow", null],
  [MARLOW_ENGINE_PREFIX, "api", "ollama", null],
  ["api:custom-openai/qwen3:8b", "api", "ollama", null],
  ["api:vercel/openai/gpt-oss-20b", "api", "api", { provider: "vercel", modelId: "openai/gpt-oss-20b" }],
  ["api:elevenlabs/a", "api", "api", null],
  ["api:Vercel/a", "api", null, null],
  ["api:vercel/", "api", null, null],
  ["mock:text-only", "mock", null, null],
  ["gpt-5.1", "api", null, null],
])("%s is of the family %s, served by %s", (engineId, family, provider, apiModel) => {
  expect(runEngineFamily(engineId)).toBe(family);
  expect(providerOfEngine(engineId)).toBe(provider);
  expect(parseApiEngineId(engineId)).toEqual(apiModel);
});

test("a Marlow model is what follows Marlow's prefix", () => {
  expect(marlowModelId(`${MARLOW_ENGINE_PREFIX}org/qwen`)).toBe("org/qwen");
  expect(marlowModelId("api:custom-openai/qwen")).toBeNull();
});

test("workers take direct controls where their lead's engine is within reach", () => {
  // Codex ids pass by prefix alone: the parser would refuse the model "at/all".
  const ids = ["api:custom-openai/qwen", "codex:anything/at/all", "claude-code:opus", `claude-code:${NODE}/opus`];
  expect(ids.filter(supportsDirectWorkerControls)).toEqual(ids);
  const others = ["claude-code:hosted/opus", "claude-code:hosted-api/opus", "claude-code:", "null", ...MOCK_ENGINE_IDS];
  expect(others.filter(supportsDirectWorkerControls)).toEqual([]);
});
