/*
 * Turns Claude model aliases into the option records that a model picker shows. A reported account
 * list and the built-in fallback go through the same builder, so both get the same prefix,
 * grouping and billing text. List position becomes the sort order, and reported effort levels are
 * handed on to the reasoning lookup.
 */
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { CLAUDE_CODE_PREFIX } from "#shared/engines/claude-code-engine-id.ts";
import { NO_MODEL_NAMES, nameModelOption } from "../model-names.ts";
import type { ProviderModel } from "../provider-module.ts";
import type { AccountModel } from "./account-models.ts";

/** What every Claude Code takes, for when it does not tell its models. */
const CLAUDE_CODE_MODELS = ["fable", "sonnet", "opus", "haiku"];
/**
 * Options count up from here by list position: the first gets 200, the third 202.
 */
const FIRST_ORDER = 200;

export type Billing = "subscription" | "api-key";

/** The models to choose from: the account's own, or the aliases that always are there. */
export function claudeModelOptions(account: readonly AccountModel[] = [], billing: Billing = "subscription") {
  // An account that reports nothing but "default" ends up empty here and gets the fallback
  // aliases.
  const named = account.filter(({ value }) => value !== "default");
  const models: (AccountModel | { value: string })[] =
    named.length > 0 ? named : CLAUDE_CODE_MODELS.map((value) => ({ value }));
  return models.map((model, index) => claudeModelOption(model, FIRST_ORDER + index, billing));
}

function claudeModelOption(model: AccountModel | { value: string }, order: number, billing: Billing): ProviderModel {
  const { value: alias } = model;
  // Fallback entries have no efforts field, so they get neither effort metadata nor a cliModel.
  const reported = "efforts" in model ? model : null;
  const metadata = reported ? { metadata: { claudeCodeEfforts: reported.efforts } } : {};
  const option: ProviderModel = {
    value: CLAUDE_CODE_PREFIX + alias,
    provider: "claude-code",
    modelId: alias,
    label: alias,
    ...(billing === "api-key"
      ? { description: "Claude API key on this Mac · billed per token" }
      : { description: "Claude subscription on this Mac", subscription: "Your Claude subscription" }),
    searchText: alias,
    groupLabel: "Claude",
    order,
    reasoningCapability: reasoningCapabilityForModel({ provider: "claude-code", modelId: alias, ...metadata }),
    availability: { state: "ready" },
    ...(reported && reported.resolvedModel !== alias && { cliModel: reported.resolvedModel }),
  };
  return nameModelOption(option, NO_MODEL_NAMES);
}
