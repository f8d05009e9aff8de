/*
 * Checks the Claude Code provider from the state of its sign-in to the models and usage it
 * reports. The first group starts the real program against a local model server or with a
 * temporary home, and asks again until the expected state appears. The tests after it need no
 * installed program: they cover a missing binary and feed made-up answers to the functions that
 * read account models and usage. The check helper joins the provider's status and runtime into one
 * flat object for the expectations.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { providerDetailSchema, subscriptionUsageSchema } from "#ipc/provider.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { findRealAgent, realAgents } from "#test/real-agents.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { accountModels } from "./account-models.ts";
import { claudeModelOptions } from "./models.ts";
import { probeClaudeCodeSignIn } from "./probe.ts";
import { type ClaudeProviderOptions, createClaudeProvider } from "./provider.ts";
import { parseUsage } from "./usage.ts";

/**
 * Each call builds a new provider, so no state of an earlier check carries over when a test polls.
 * Options given by a test replace the defaults.
 */
async function check(options: Partial<ClaudeProviderOptions>) {
  const provider = createClaudeProvider({
    env: {},
    // By default no key is allowed and none is found, so a test has to ask for billing by key
    // explicitly.
    apiKeyAllowed: () => false,
    findKeyVariables: async () => null,
    ...options,
  });
  const { status, runtime } = await provider.check();
  // The parse makes each test also prove that the status fits the schema. checkedAt is filled in
  // here to complete the detail, and cliModel has to go first.
  const { models, ...detail } = providerDetailSchema.parse({ ...nameless(status), checkedAt: 0 });
  return {
    ...detail,
    aliases: models.map(({ modelId }) => modelId),
    descriptions: models.map((model) => model.description),
    runtime,
  };
}

/** The registry takes this member away before a picker sees it. */
const nameless = (status: { models: { cliModel?: string }[] }) => ({
  ...status,
  models: status.models.map(({ cliModel: _, ...model }) => model),
});

describeWith("Codex and Claude Code", "the Claude Code provider", () => {
  test("offers the models of the person's subscription", async () => {
    const { url } = await modelServer([]);
    const { claude } = await realAgents(url);
    // The provider turns a failed or late answer into a state, so one check may not show the final
    // one. Polling repeats the whole check until it matches.
    await expect
      .poll(() => check({ env: { TARN_CLAUDE_CODE_BIN: claude } }))
      .toMatchObject({
        state: "ready",
        message: "Claude Code is signed in with your Claude subscription (max).",
        version: expect.stringContaining("Claude Code"),
        billing: "subscription",
        aliases: ["opus", "fable", "sonnet", "haiku"],
        runtime: { binary: claude, subscriptionType: "max" },
      });
  });

  test("runs on an API key only when the person allows it", async () => {
    const { url } = await modelServer([]);
    const binary = findRealAgent("claude")!;
    // The empty home holds no sign-in. The key in this environment must not count by itself: the
    // first check below still expects signed-out, since only findKeyVariables reports usable keys.
    const env = { TARN_CLAUDE_CODE_BIN: binary, HOME: await temporaryFolder(), ANTHROPIC_API_KEY: "never used" };
    const variables = { ANTHROPIC_API_KEY: "made-up", ANTHROPIC_BASE_URL: url };
    const findKeyVariables = async () => ({ variables });

    await expect
      .poll(() => check({ env }))
      .toMatchObject({
        state: "signed-out",
        command: "claude auth login",
        runtime: {},
      });
    // A key is found now but not allowed, so the state offers to allow it, and the runtime stays
    // empty so that no run can pick the key up.
    await expect
      .poll(() => check({ env, findKeyVariables }))
      .toMatchObject({
        state: "api-key-only",
        recovery: ["allow-api-key", "sign-in", "check"],
        runtime: {},
      });
    // Unlike a polled expectation, waitFor hands back the value, which the lines below need. It
    // tries again for as long as the expectation inside throws.
    const allowed = await vi.waitFor(async () => {
      const checked = await check({ env, findKeyVariables, apiKeyAllowed: () => true });
      expect(checked).toMatchObject({
        state: "ready",
        billing: "api-key",
        aliases: ["opus", "fable", "sonnet", "haiku"],
      });
      return checked;
    });
    expect(allowed.descriptions[0]).toBe("Claude API key on this Mac · billed per token");
    // The variables reach a run unchanged, together with the switch that marks the use of a key as
    // allowed.
    expect(allowed.runtime.apiKeyEnv).toEqual({ ...variables, TARN_CLAUDE_CODE_USE_API_KEY: "1" });
  });

  /** A home in which Claude Code has these settings, and maybe a plan. */
  async function homeWith(settings: object, { plan = false } = {}) {
    const HOME = await temporaryFolder();
    // Read as milliseconds since 1970, the expiry lies near the end of this century, so the
    // made-up sign-in does not count as expired.
    const claudeAiOauth = { accessToken: "a", refreshToken: "b", expiresAt: 4e12, scopes: ["user:inference"] };
    await mkdir(join(HOME, ".claude"));
    await writeFile(join(HOME, ".claude/settings.json"), JSON.stringify(settings));
    // Without a plan no credentials file is written, which leaves the key settings as the only way
    // to sign in.
    if (plan) await writeFile(join(HOME, ".claude/.credentials.json"), JSON.stringify({ claudeAiOauth }));
    return { TARN_CLAUDE_CODE_BIN: findRealAgent("claude")!, HOME };
  }

  // Covers both ways in which settings can name a key, as a variable and as a helper command. The
  // plan has to win over either.
  test.each([{ env: { ANTHROPIC_API_KEY: "made-up" } }, { apiKeyHelper: "echo made-up" }])(
    "sees the plan that runs are paid by, whatever key the settings hold: %j",
    async (settings) => {
      const env = await homeWith(settings, { plan: true });
      await expect
        .poll(() => probeClaudeCodeSignIn(env.TARN_CLAUDE_CODE_BIN, env))
        .toMatchObject({ kind: "subscription" });
    },
  );

  test("runs on the token of a gateway", async () => {
    const { url } = await modelServer([]);
    // A gateway is given by a token and an address instead of an API key. The settings and
    // findKeyVariables hold the same pair, and the result still counts as billing by API key.
    const variables = { ANTHROPIC_AUTH_TOKEN: "made-up", ANTHROPIC_BASE_URL: url };
    const env = await homeWith({ env: variables });
    await expect
      .poll(() => check({ env, apiKeyAllowed: () => true, findKeyVariables: async () => ({ variables }) }))
      .toMatchObject({ state: "ready", billing: "api-key" });
  });

  test("tells that runs cannot use a program that hands out keys", async () => {
    // The same helper setting as in the plan test above, but without a plan, so nothing else can
    // pay for a run and the state becomes unsupported.
    const env = await homeWith({ apiKeyHelper: "echo made-up" });
    await expect
      .poll(() => check({ env }))
      .toMatchObject({
        state: "unsupported",
        message: expect.stringContaining("gets its API key from an apiKeyHelper"),
      });
  });
});

// No account can be asked here, so the list comes from the provider's usual models, whose order
// differs from that of the signed-in program.
test("a missing program is not installed, and its usual models are listed", async () => {
  await expect
    .poll(() => check({ env: { TARN_CLAUDE_CODE_BIN: "/missing/claude" } }))
    .toMatchObject({
      state: "not-installed",
      aliases: ["fable", "sonnet", "opus", "haiku"],
    });
});

// The last two entries fail in accountModels: one starts with a hyphen, the other has 101
// characters where 100 are allowed. "default" passes there and is missing only from the options.
test("only what can be asked for is taken from the account's models", () => {
  const models = [
    { value: "default", resolvedModel: "claude-opus-9" },
    { value: "opus[1m]", resolvedModel: "claude-opus-9[1m]", supportsEffort: true, supportedEffortLevels: ["low", 5] },
    { value: "claude-haiku-9", resolvedModel: "claude-haiku-9" },
    { value: "--dangerous" },
    { value: "x".repeat(101) },
  ];
  const account = accountModels({ claude_code_version: "2.1.309", models });
  // The orders 200 and 201 show that dropped entries leave no gap. cliModel is set only where the
  // resolved model differs from the value asked for.
  expect(claudeModelOptions(account).map(({ value, order, cliModel }) => [value, order, cliModel])).toEqual([
    ["claude-code:opus[1m]", 200, "claude-opus-9[1m]"],
    ["claude-code:claude-haiku-9", 201, undefined],
  ]);
  // Index 1 is opus[1m], because "default" is still in the account list. The level 5 is dropped
  // since only lowercase letters pass.
  expect(account[1]!.efforts).toEqual(["low"]);
  // One patch version below the minimum, the same models are ignored altogether.
  expect(accountModels({ claude_code_version: "2.1.308", models })).toEqual([]);
});

/**
 * Zero turns means that the program answered by itself. A test passes other members through more,
 * which replaces the defaults.
 */
const answer = (result: string, more?: object) => ({
  type: "result",
  is_error: false,
  num_turns: 0,
  total_cost_usd: 0,
  result,
  ...more,
});

// Lines without a usage figure are skipped, leading spaces do not matter, and a window without a
// reset time gets null.
test("usage is read from what Claude Code prints", () => {
  const printed = "Plan\n Current session: 12.5% used · resets 3pm (UTC)\nCurrent week (Opus 9): 40% used\nBye";
  expect(subscriptionUsageSchema.parse(parseUsage(answer(printed), new Date())).windows).toEqual([
    { label: "Current session", usedPercent: 12.5, resets: "3pm (UTC)" },
    { label: "Current week (Opus 9)", usedPercent: 40, resets: null },
  ]);
});

// A share above 100 percent is refused, not capped, and text without any usage line is an error,
// not an empty list.
test.each([
  [answer("Current session: 120% used"), "Invalid Claude usage."],
  [answer("No plan"), "Claude did not return subscription usage."],
  // A model answered.
  [answer("Current session: 5% used", { num_turns: 1 }), "Claude usage is unavailable."],
])("%j holds no usage", (value, message) => {
  expect(() => parseUsage(value, new Date())).toThrow(message);
});
