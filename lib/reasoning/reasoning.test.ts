/*
 * Checks the chain from a model's id to the options that its client receives: reading Claude ids,
 * finding the levels a model takes, and turning a level into a provider's own words. The last two
 * tables hold the levels against the lists inside the OpenAI and Anthropic clients, so an update
 * of those packages can make them fail without a change here.
 */
import { anthropicModelCapabilities } from "@ai-sdk/anthropic";
import { openaiModelCapabilities } from "@ai-sdk/openai";
import { expect, test } from "vitest";
import type { ReasoningLevel } from "#shared/product/model-effort.ts";
import { reasoningCapabilitySchema } from "#shared/product/model-effort.ts";
import { reasoningCapabilityForModel } from "./capability.ts";
import { readClaudeModelId } from "./claude-model-id.ts";
import { resolveReasoning } from "./resolve-reasoning.ts";

// A version part has at most two digits, so in "claude-opus-4-20250514" the date is no minor
// version and 0 stands in its place. "opus[1m]" names no version and gives 0 for both numbers.
test.each([
  ["claude-opus-4-8", "opus", 4, 8],
  ["claude-opus-4-20250514", "opus", 4, 0],
  ["claude-3-7-sonnet-20250219", "sonnet", 3, 7],
  ["anthropic/claude-haiku-4.5", "haiku", 4, 5],
  ["us.anthropic.claude-sonnet-4-5-20250929-v1:0", "sonnet", 4, 5],
  ["opus[1m]", "opus", 0, 0],
])("%s is %s %i.%i", (modelId, family, major, minor) => {
  expect(readClaudeModelId(modelId)).toEqual({ family, major, minor });
});

const AUTO_ONLY = ["auto"];

// Having "auto" alone comes about in two ways: "gpt-4.1" fits a row with an empty list and is
// unsupported, while "qwen3:8b" fits no rule and is unknown. Of the two Claude Code rows just
// "sonnet[1m]" gets "ultracode", which depends on the family when no efforts are reported.
test.each([
  ["codex", "gpt-5.3-codex", ["auto", "off", "low", "medium", "high", "maximum"]],
  ["openai", "gpt-5-mini", ["auto", "minimal", "low", "medium", "high"]],
  ["openai", "gpt-4.1", AUTO_ONLY],
  ["anthropic", "claude-haiku-4-5", ["auto", "off", "low", "medium", "high", "maximum"]],
  ["google", "gemini-3-pro-preview", ["auto", "minimal", "low", "medium", "high", "maximum"]],
  ["claude-code", "haiku", ["auto", "low", "medium", "high", "maximum"]],
  ["claude-code", "sonnet[1m]", ["auto", "low", "medium", "high", "maximum", "ultracode"]],
  ["openrouter", "openai/gpt-5", ["auto", "minimal", "low", "medium", "high"]],
  ["custom-openai", "gpt-oss:20b", ["auto", "low", "medium", "high"]],
  ["custom-openai", "qwen3:8b", AUTO_ONLY],
  ["openai", "a-model-of-tomorrow", AUTO_ONLY],
])("%s offers %s at %j", (provider, modelId, levels) => {
  const capability = reasoningCapabilityForModel({ provider, modelId });
  // Parsing first also makes the test fail when the capability doesn't fit the shared schema.
  expect(reasoningCapabilitySchema.parse(capability).levels).toEqual(levels);
});

test("what an agent reports, the catalog says or a record holds counts where no rule does", () => {
  const capability = (provider: string, metadata: object) =>
    reasoningCapabilityForModel({ provider, modelId: "new", metadata });
  // "xhigh" has no level of its own in the list of efforts, but it switches "ultracode" on even
  // for a model whose family can't be read.
  expect(capability("claude-code", { claudeCodeEfforts: ["low", "xhigh"] }).levels).toEqual([
    "auto",
    "low",
    "ultracode",
  ]);
  // An empty report differs from a missing one: without a report all efforts count, with an empty
  // one none is left.
  expect(capability("claude-code", { claudeCodeEfforts: [] }).status).toBe("unsupported");
  expect(capability("groq", { capabilities: { reasoning: false } }).status).toBe("unsupported");
  expect(capability("groq", { capabilities: { reasoning: true } })).toMatchObject({ source: "public-catalog" });
  const known = { status: "supported", control: "boolean", levels: ["auto", "off"], source: "provider-catalog" };
  // A record that fits the schema comes back unchanged, its source included.
  expect(capability("groq", { reasoningCapability: known })).toEqual(known);
});

// The same level gets different words: "maximum" is "xhigh" for Codex and "max" for Claude. Gemini
// 2.5 takes a number of tokens, 4,096 for "low", and "gemini-3.8-flash" is outside the models that
// know "minimal", so it gets "low". Vercel's options stand under the name of the model's maker.
test.each([
  ["openai", "gpt-5.4", "off", { openai: { reasoningEffort: "none" } }],
  ["codex", "gpt-5.4", "maximum", { codex: { effort: "xhigh" } }],
  ["claude-code", "opus", "ultracode", { "claude-code": { effort: "ultracode" } }],
  ["anthropic", "claude-opus-4-8", "maximum", { anthropic: { thinking: { type: "adaptive" }, effort: "max" } }],
  ["anthropic", "claude-sonnet-4-5", "off", { anthropic: { thinking: { type: "disabled" } } }],
  ["google", "gemini-2.5-pro", "low", { google: { thinkingConfig: { thinkingBudget: 4_096 } } }],
  ["google", "gemini-3.8-flash", "minimal", { google: { thinkingConfig: { thinkingLevel: "low" } } }],
  ["openrouter", "openai/gpt-5.4", "high", { openrouter: { reasoning: { effort: "high" } } }],
  ["vercel", "anthropic/claude-opus-4.8", "low", { anthropic: { thinking: { type: "adaptive" }, effort: "low" } }],
  ["groq", "openai/gpt-oss-120b", "medium", { groq: { reasoningEffort: "medium" } }],
  ["zai-coding-plan", "glm-4.7", "off", { "zai-coding-plan": { thinking: { type: "disabled" } } }],
] as const)("%s tells %s to reason at %s", (provider, modelId, level, providerOptions) => {
  expect(resolveReasoning({ provider, modelId, level })).toMatchObject({ effective: level, providerOptions });
});

test("a level that a model does not take is refused", () => {
  const ask = (level: ReasoningLevel) => resolveReasoning({ provider: "openai", modelId: "gpt-5", level });
  // "auto" returns before the model's levels are looked at, so it can't be refused.
  expect(ask("auto")).toEqual({ requested: "auto", effective: null, resolution: "provider-default" });
  expect(() => ask("maximum")).toThrow("gpt-5 does not take the reasoning level “maximum”.");
});

// The model clients keep lists of their own. What they do not know is refused by the provider in the middle of a run.
const LEVEL_OF: Record<string, ReasoningLevel> = { none: "off", xhigh: "maximum", max: "maximum" };

test.each([
  ...["gpt-6.2-sol", "gpt-6-luna", "gpt-6.1-terra", "gpt-5.6", "gpt-5.4-pro", "gpt-5.4-mini", "gpt-5.2"],
  ...["gpt-5.1", "gpt-5-pro", "gpt-5-nano", "gpt-4o-mini"],
])("%s takes the levels that OpenAI's client knows", (modelId) => {
  const { efforts = [] } = openaiModelCapabilities(modelId)!.endpoints.responses!.capabilities.reasoning;
  // "xhigh" and "max" both become "maximum", and the set folds them into one. The comparison below
  // minds the order too, so the rows of levels must run from the least to the most, as the
  // client's do.
  const levels = new Set(["auto", ...efforts.map((effort) => LEVEL_OF[effort] ?? effort)]);
  expect(reasoningCapabilityForModel({ provider: "openai", modelId }).levels).toEqual([...levels]);
});

test.each([
  ...["claude-opus-5-5", "claude-opus-5", "claude-sonnet-5-5", "claude-haiku-5-5", "claude-fable-5-2"],
  ...["claude-opus-4-8", "claude-sonnet-4-6", "claude-haiku-4-5"],
])("%s reasons as Anthropic's client knows it", (modelId) => {
  const { adaptive, canDisable } = anthropicModelCapabilities(modelId)!.endpoints.messages.capabilities.reasoning;
  const { levels, ...capability } = reasoningCapabilityForModel({ provider: "anthropic", modelId });
  // "off" must be offered exactly where the client can disable thinking. By the rules here Opus
  // loses it from 5.5 on, "claude-opus-5" and "claude-haiku-5-5" keep it, and Fable doesn't have
  // it.
  expect(levels.some((level) => level === "off")).toBe(canDisable);
  expect(capability).toMatchObject({ control: adaptive ? "adaptive-effort" : "token-budget" });
});
