/*
 * Decides whether Claude Code can be used on this machine, and reports that with a message, the
 * recovery steps and the models to list. The check stops at the first obstacle: it finds the
 * program, probes its version and flags, reads its sign-in, and then looks for an API key. A ready
 * result carries a runtime with the binary, which the usage call requires. The account's model
 * list outlives a single check, because the provider keeps the last one it was told.
 */
import { existsSync } from "node:fs";
import type { Environment, SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { findClaudeCodeBinary, USE_API_KEY } from "#lib/agent-engines/claude-code/environment.ts";
import { findClaudeKeyVariables } from "../key-sources.ts";
import type { ProviderCheck, ProviderModule } from "../provider-module.ts";
import { type AccountModel, discoverClaudeCodeModels } from "./account-models.ts";
import { claudeModelOptions } from "./models.ts";
import { type ClaudeSignIn, hasKeyHelper, probeClaudeCode, probeClaudeCodeSignIn } from "./probe.ts";
import { readClaudeUsage } from "./usage.ts";

const LOGIN = "claude auth login";

export type ClaudeProviderOptions = {
  env: SourceEnvironment;
  /** Whether the person lets Claude Code run on an API key. */
  apiKeyAllowed(): boolean;
  /** Finds the variables in which the person keeps a key for Claude Code. */
  findKeyVariables?: (env: SourceEnvironment) => Promise<{ variables: Environment } | null>;
};

/** The models of the Claude Code program on this machine. */
export function createClaudeProvider(options: ClaudeProviderOptions): ProviderModule {
  const { env } = options;
  // Shared by all checks of one provider. It is replaced only by a new list, so a discovery that
  // returns null falls back on the previous one, and the result is null only while no list has
  // come yet.
  let known: AccountModel[] | null = null;
  const accountModels = async (binary: string, env: SourceEnvironment) => {
    const told = await discoverClaudeCodeModels(binary, env);
    known = told ?? known;
    return known;
  };
  return {
    id: "claude",
    check: () => check(options, accountModels),
    async usage({ binary, billing, subscriptionType = null }, signal) {
      // A check that is not ready returns an empty runtime, so there is no binary to ask.
      if (!binary) throw new Error("Claude is not ready.");
      // Returns before any command runs. A missing billing counts as a subscription, which is why
      // the subscription runtime can leave it out.
      if (billing === "api-key") {
        const message =
          "Claude Code runs on your API key: billed per token to your Anthropic account, with no plan limits to show.";
        return { state: "unavailable", message };
      }
      const usage = await readClaudeUsage(binary, env, signal);
      return { state: "ready", provider: "claude", usage: { ...usage, planType: subscriptionType } };
    },
  };
}

async function check(
  { env, apiKeyAllowed, findKeyVariables = findClaudeKeyVariables }: ClaudeProviderOptions,
  accountModels: typeof discoverClaudeCodeModels,
) {
  const binary = findClaudeCodeBinary(env);
  // The finder may name a path where no file is, so null alone is not enough to test for.
  if (binary === null || !existsSync(binary)) {
    const message = "Claude Code was not found. Install it, then check again.";
    return notReady({ state: "not-installed", message, recovery: ["install", "check"] });
  }
  // What remains in known is the version, when the probe read one. Spreading it into the later
  // statuses keeps the version visible even when Claude Code is not ready.
  const { state, ...known } = await probeClaudeCode(binary, env);
  if (state === "unsupported") {
    const message = "Update Claude Code to a version that supports isolated local runs.";
    return notReady({ ...known, state, message, recovery: ["check"] });
  }
  if (state === "error") {
    const message = "Claude Code could not be inspected. Check the installation and try again.";
    return notReady({ ...known, state, message, recovery: ["check"] });
  }
  const signIn = await probeClaudeCodeSignIn(binary, env);
  // Unverified means that no readable answer came, which is not the same as signed out: it leads
  // to another check and not to a sign-in.
  if (signIn.kind === "unverified") {
    const message = "Claude Code sign-in could not be verified. Check the installation and try again.";
    return notReady({ ...known, state: "error", message, recovery: ["check"] });
  }
  if (signIn.kind === "subscription") {
    const { subscriptionType } = signIn;
    const plan = subscriptionType ? ` (${subscriptionType})` : "";
    const account = await accountModels(binary, env);
    return ready(account, {
      ...known,
      message: `Claude Code is signed in with your Claude subscription${plan}.`,
      billing: "subscription",
      models: claudeModelOptions(account ?? []),
      runtime: { binary, ...(subscriptionType && { subscriptionType }) },
    });
  }

  // An empty object is a good result here: it is truthy and means that Claude Code holds the key
  // itself. Only null leads to the sign-in advice.
  const apiKeyEnv = await findApiKey(binary, env, signIn, findKeyVariables);
  if (!apiKeyEnv) {
    const signInAgain = { recovery: ["sign-in" as const, "check" as const], command: LOGIN };
    return notReady({ ...known, ...(await whyNoSignIn(binary, env, signIn)), ...signInAgain });
  }
  // Permission is asked for after a key was found, so a person without one is told to sign in
  // instead. Account models are not looked up yet, and the fallback aliases fill the list.
  if (!apiKeyAllowed()) {
    return notReady({
      ...known,
      state: "api-key-only",
      message:
        "Claude Code has an API key but no Claude subscription login. Tarnwick can run it on the API key, billed per token to your Anthropic account, or you can sign in with your subscription.",
      recovery: ["allow-api-key", "sign-in", "check"],
      command: LOGIN,
      billing: "api-key",
      models: claudeModelOptions([], "api-key"),
    });
  }
  // The key variables go on top of the person's environment, so the model lookup sees the same
  // variables that the runtime hands on.
  const account = await accountModels(binary, { ...env, ...apiKeyEnv });
  return ready(account, {
    ...known,
    message: "Claude Code runs on your API key, billed per token to your Anthropic account.",
    billing: "api-key",
    models: claudeModelOptions(account ?? [], "api-key"),
    runtime: { binary, billing: "api-key", apiKeyEnv: { ...apiKeyEnv, [USE_API_KEY]: "1" } },
  });
}

type Status = ProviderCheck["status"];

/** The picker lists the usual models also while Claude Code is not ready. */
const notReady = (status: Omit<Status, "provider" | "models"> & Partial<Pick<Status, "models">>): ProviderCheck => ({
  status: { provider: "claude", models: claudeModelOptions(), ...status },
  runtime: {},
});

/**
 * A missing account list does not stop the provider from being ready: the fallback aliases are
 * listed and whyGone gives the reason. An empty list is truthy and adds no whyGone.
 */
const ready = (
  account: AccountModel[] | null,
  { runtime, ...status }: Omit<Status, "provider" | "state" | "recovery"> & Pick<ProviderCheck, "runtime">,
): ProviderCheck => ({
  status: { provider: "claude", state: "ready", recovery: [], ...status },
  runtime,
  ...(!account && { whyGone: () => "Claude Code took too long to list your account’s models. Try again." }),
});

/** The variables with which Claude Code runs on an API key: none for a key of its own, null when there is no key. */
async function findApiKey(
  binary: string,
  env: SourceEnvironment,
  signIn: ClaudeSignIn,
  findKeyVariables: NonNullable<ClaudeProviderOptions["findKeyVariables"]>,
): Promise<Environment | null> {
  // Variables that were found must prove themselves: a second sign-in probe runs with them set,
  // and they count only if it reports an API key. The earlier sign-in decides only when no
  // variables were found.
  const found = await findKeyVariables(env);
  if (found) {
    const variables = { ...found.variables, [USE_API_KEY]: "1" };
    const { kind } = await probeClaudeCodeSignIn(binary, { ...env, ...variables });
    return kind === "api-key" ? variables : null;
  }
  return signIn.kind === "api-key" ? {} : null;
}

async function whyNoSignIn(
  binary: string,
  env: SourceEnvironment,
  { kind }: ClaudeSignIn,
): Promise<Pick<Status, "state" | "message">> {
  // Claude Code says it is signed in, but by a method that the probe has no kind for.
  if (kind === "other") {
    const message =
      "Claude Code is signed in a way Tarnwick runs cannot use. Run `claude auth login` with your Claude account, or export ANTHROPIC_API_KEY in your shell profile, then check again.";
    return { state: "unsupported", message };
  }
  // Unlike the probe in the check, this one leaves the person's settings in, so it can see a
  // helper where the check saw no sign-in.
  if (await hasKeyHelper(binary, env)) {
    const message =
      "Claude Code gets its API key from an apiKeyHelper, which Tarnwick runs cannot use. Export ANTHROPIC_API_KEY in your shell profile, or run `claude auth login` with your Claude account, then check again.";
    return { state: "unsupported", message };
  }
  return {
    state: "signed-out",
    message: "Claude Code is installed but signed out. Run `claude auth login`, then check again.",
  };
}
