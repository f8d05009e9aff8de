/*
 * Checks how picker rows get their labels and search words, and how the model behind a Claude Code
 * alias is remembered. The table and the billing test call nameModelOption with a fixed catalog
 * and no remembered aliases. The last test uses a real settings store on a temporary database, and
 * its steps depend on their order.
 */
import { expect, test } from "vitest";
import { parseCatalogDocument } from "#lib/ai-models/catalog-rules.ts";
import { temporaryDatabase } from "#test/database.ts";
import { MODEL_CATALOG } from "#test/model-catalog.ts";
import { model } from "#test/provider-records.ts";
import { Settings } from "../storage/settings.ts";
import { claudeModelOptions } from "./claude/models.ts";
import { LocalModelNames, nameModelOption } from "./model-names.ts";

const { models, openWeights } = parseCatalogDocument(MODEL_CATALOG);
const names = { catalog: () => models, openWeights: () => openWeights, claudeAlias: () => null };

// Without a remembered alias, cliModel comes before the catalog: the second row gets Opus 4.1 from
// it, where the first gets Opus 4.9. A codex model outside the catalog is labelled by its id, and
// groq rows pass through unchanged.
test.each([
  [
    { value: "claude-code:opus", provider: "claude-code", subscription: "Your Claude subscription" },
    {
      label: "Claude Opus 4.9",
      runsModel: "claude-opus-4-9",
      searchText: "claude opus 4.9 claude code opus subscription",
    },
  ],
  [
    { value: "claude-code:opus", provider: "claude-code", cliModel: "claude-opus-4-1[1m]" },
    { label: "Claude Opus 4.1", runsModel: "claude-opus-4-1" },
  ],
  [
    { value: "codex:gpt-9", provider: "codex" },
    { label: "GPT 9", searchText: "gpt 9 codex openai gpt-9 api key" },
  ],
  [{ value: "codex:new", provider: "codex" }, { label: "Codex · new" }],
  [
    {
      value: "api:custom-openai/qwen3:8b",
      provider: "custom-openai",
      modelId: "qwen3:8b",
      searchText: "qwen3:8b ollama",
    },
    { label: "Qwen3 8B · qwen3:8b", searchText: "qwen3 8b qwen3:8b ollama" },
  ],
  [{ value: "api:groq/x", provider: "groq", label: "X" }, { label: "X" }],
])("%j is shown as %j", ({ value, ...fields }, shown) => {
  expect(nameModelOption(model(value, fields), names)).toMatchObject(shown);
});

test("only a model that a subscription pays for names one", () => {
  const shown = (billing: "subscription" | "api-key") => nameModelOption(claudeModelOptions([], billing)[0]!, names);
  expect(shown("subscription").subscription).toBe("Your Claude subscription");
  expect(shown("api-key").subscription).toBeUndefined();
});

test("the model that an alias ran is remembered until Claude Code changes", async () => {
  const settings = new Settings(await temporaryDatabase());
  let version: string | null = "2.0";
  const remembered = new LocalModelNames({ ...names, settings, claudeVersion: () => version, log: () => {} });
  // Both calls must store nothing: "opus" is no full model name, and the brackets in "opus[1m]"
  // keep it from counting as an alias.
  remembered.observeClaude("opus", "opus");
  remembered.observeClaude("opus[1m]", "claude-opus-5");
  expect(settings.get("provider.claude.aliasModels")).toBeUndefined();
  remembered.observeClaude("opus", "claude-opus-5");
  expect(remembered.claudeAlias("opus")).toBe("claude-opus-5");
  version = "2.1";
  expect(remembered.claudeAlias("opus")).toBeNull();
  // An unknown version cannot contradict the record, so the stored model counts again.
  version = null;
  expect(remembered.claudeAlias("opus")).toBe("claude-opus-5");
});
