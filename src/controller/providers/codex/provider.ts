/*
 * Finds the Codex program, has it probed, and turns the probe's answer into a status to show and a
 * runtime to run with. The sign-in decides the billing, and the billing decides the outcome: a
 * subscription can run at once, an API key only with the person's leave. A result that cannot run
 * has an empty runtime, so a missing binary is how the usage question knows that Codex is not
 * ready. Models pass a filter on their id before they become options, and an empty rest is an
 * error of its own.
 */
import { existsSync } from "node:fs";
import type { ProviderRecovery } from "#ipc/provider.ts";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { findCodexBinary } from "#lib/agent-engines/codex/environment.ts";
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { CODEX_PREFIX } from "#shared/engines/codex-engine-id.ts";
import { NO_MODEL_NAMES, nameModelOption } from "../model-names.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "../provider-module.ts";
import { type CodexProbe, LOGIN_IN_FILE, probeCodex } from "./probe.ts";
import { readCodexUsage } from "./usage.ts";

/**
 * The first model that passes the filter gets 100, the next 101, in the order of the probe's list.
 */
const FIRST_ORDER = 100;
const LOGIN = "codex login";
/** Older models that a subscription still has. */
const CODEX_SUBSCRIPTION_LEGACY_MODELS = ["gpt-5.5", "gpt-5.4-mini"];

type Billing = "subscription" | "api-key";

export type CodexProviderOptions = {
  env: SourceEnvironment;
  /** Whether the person lets Codex run on an API key. */
  apiKeyAllowed(): boolean;
  /** Where runs find what Codex first makes in a new home. */
  newHome?: string;
};

/** The models of the Codex program on this machine. */
export function createCodexProvider({ env, apiKeyAllowed, newHome }: CodexProviderOptions): ProviderModule {
  return {
    id: "codex",
    async check() {
      const named = findCodexBinary(env);
      // A path with nothing at it becomes null, which the probe answers with "not-found" instead
      // of trying to start it.
      const binary = named !== null && existsSync(named) ? named : null;
      // The permission goes along as a function and is asked during each check that finds an API
      // key, so a changed setting counts from the next check on.
      return resultOf(binary, await probeCodex(binary, env, { newHome }), apiKeyAllowed);
    },
    async usage({ binary, billing }, signal) {
      if (!binary) throw new Error("Codex is not ready.");
      // A subscription's runtime names no billing, so a missing value goes on to the plan's limits
      // below.
      if (billing === "api-key") {
        const message = "Codex runs on your OpenAI API key: billed per token, with no plan limits to show.";
        return { state: "unavailable", message };
      }
      return { state: "ready", provider: "codex", usage: await readCodexUsage({ binary, env, signal }) };
    },
  };
}

/**
 * Keyed by the probe's states. With `satisfies` the exact keys stay known, so the lookup in
 * resultOf does not compile when a state lacks its entry.
 */
const NOT_READY = {
  "not-found": { state: "not-installed", recovery: ["install", "check"] },
  unsupported: { state: "unsupported", recovery: ["check"] },
  "not-authenticated": { state: "signed-out", recovery: ["sign-in", "check"], command: LOGIN },
  "in-keychain": { state: "unsupported", recovery: ["sign-in", "check"], command: LOGIN_IN_FILE },
  error: { state: "error", recovery: ["check"] },
} satisfies Record<string, { state: ProviderCheck["status"]["state"]; recovery: ProviderRecovery[]; command?: string }>;

function resultOf(binary: string | null, probe: CodexProbe, apiKeyAllowed: () => boolean): ProviderCheck {
  const { message, version } = probe;
  const known = { provider: "codex" as const, ...(version && { version }) };
  if (probe.state !== "ready" || binary === null) {
    const reason = probe.state === "ready" ? "not-found" : probe.state;
    return { status: { ...known, ...NOT_READY[reason], message, models: [] }, runtime: {} };
  }
  // Only a sign-in recognised as an API key is billed as one; "unknown" counts as a subscription.
  const billing: Billing = probe.signIn === "api-key" ? "api-key" : "subscription";
  // Numbered after the filter, so models that drop out leave no gaps: of gpt-5.2, gpt-5.6 and
  // gpt-5.5 the last two get 100 and 101.
  const models = probe.models
    .filter(isCodexSubscriptionModel)
    .map((model, index) => codexModelOption(model, FIRST_ORDER + index, billing));
  // The probe already fails on an empty list, so this is a list of which nothing passed the
  // filter.
  if (models.length === 0) {
    const none = "Codex is signed in but offers no model Tarn can run. Try again later.";
    return { status: { ...known, state: "error", message: none, recovery: ["check"], models }, runtime: {} };
  }
  if (billing === "subscription") {
    return { status: { ...known, state: "ready", message, recovery: [], billing, models }, runtime: { binary } };
  }
  if (apiKeyAllowed()) {
    const paid = "Codex runs on your OpenAI API key, billed per token.";
    const status = { ...known, state: "ready" as const, message: paid, recovery: [], billing, models };
    return { status, runtime: { binary, billing } };
  }
  // The models are still shown here, but without a binary in the runtime.
  return {
    status: {
      ...known,
      state: "api-key-only",
      message:
        "Codex is signed in with an OpenAI API key, not a ChatGPT plan. Tarnwick can run it on the API key, billed per token to your OpenAI account, or you can sign in with ChatGPT.",
      recovery: ["allow-api-key", "sign-in", "check"],
      command: LOGIN,
      billing,
      models,
    },
    runtime: {},
  };
}

/** Whether runs can have this model: GPT from 5.6 on, and the older ones that stay. */
export function isCodexSubscriptionModel(modelId: string): boolean {
  if (CODEX_SUBSCRIPTION_LEGACY_MODELS.includes(modelId)) return true;
  // The parts are compared as numbers, so gpt-5.10 passes with 10 >= 6, while gpt-5 counts as 5.0
  // and fails. An id of another form leaves major undefined, which becomes NaN and fails both
  // comparisons.
  const [, major, minor = "0"] = /^gpt-(\d+)(?:\.(\d+))?(?:-|$)/.exec(modelId) ?? [];
  return Number(major) > 5 || (Number(major) === 5 && Number(minor) >= 6);
}

function codexModelOption(modelId: string, order: number, billing: Billing): ProviderModel {
  const option: ProviderModel = {
    value: CODEX_PREFIX + modelId,
    provider: "codex",
    modelId,
    label: modelId,
    ...(billing === "api-key"
      ? { description: "OpenAI API key on this Mac · billed per token" }
      : { description: "Codex login on this Mac", subscription: "Your Codex subscription" }),
    searchText: modelId,
    groupLabel: "Codex",
    order,
    reasoningCapability: reasoningCapabilityForModel({ provider: "codex", modelId }),
    availability: { state: "ready" },
  };
  return nameModelOption(option, NO_MODEL_NAMES);
}
