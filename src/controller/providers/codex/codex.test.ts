/*
 * Tests the Codex provider from sign-in check to usage, partly against a Codex program in a
 * made-up home and partly on the parsing functions alone. The helpers build that home, a local
 * server that answers in place of the account service, and a login file. Tests in the group start
 * from withCodex, and those that need an account call signIn before they use the provider. The
 * tests after the group need no such home.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { codexUsageSchema, providerDetailSchema, providerUsageSchema } from "#ipc/provider.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { findRealAgent, realAgents } from "#test/real-agents.ts";
import { fetchChatGptUsage } from "./chatgpt-usage.ts";
import { createCodexProvider, isCodexSubscriptionModel } from "./provider.ts";
import { parseCodexUsage } from "./usage.ts";

/**
 * A limit as the account service words it. The default window of 18000 seconds reads back as 300
 * minutes, and reset_after_seconds is a field that the usage schema does not pick up.
 */
const used = (used_percent: number, limit_window_seconds = 18_000) => ({
  allowed: true,
  limit_reached: false,
  primary_window: { used_percent, limit_window_seconds, reset_after_seconds: 60, reset_at: 1_800_000_000 },
  secondary_window: null,
});
/** What the account service tells of a plan. */
const PLAN = {
  plan_type: "plus",
  rate_limit: used(42),
  additional_rate_limits: [{ limit_name: "Spark", metered_feature: "spark", rate_limit: used(1) }],
  credits: null,
};

/** The provider on the real Codex, with this answer to `codex login status`. */
async function withCodex(login: string | null = "Logged in using ChatGPT", apiKeyAllowed = false) {
  // The server lists no models of its own, and its usage path answers with PLAN, which is where
  // the 42 percent expected below comes from.
  const server = await modelServer([], { "/backend-api/wham/usage": PLAN, "/v1/models": { models: [] } });
  const { codex, home } = await realAgents(server.url, { codex: login });
  const env = { TARN_CODEX_BIN: codex, HOME: home };
  const newHome = join(home, "new-home");
  // Keeping newHome inside the temporary home lets a test read what a check left there.
  const provider = createCodexProvider({ env, apiKeyAllowed: () => apiKeyAllowed, newHome });
  return { home, codex, provider, newHome };
}

/** Signs the home in to a ChatGPT account, as `codex login` does. */
async function signIn(home: string): Promise<void> {
  // The token has the three dotted parts of a JWT: a header, a payload and a made-up signature.
  // Its algorithm is "none", so nothing here is really signed.
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");
  const account = { chatgpt_plan_type: "plus", chatgpt_account_id: "made-up" };
  // The expiry lies decades ahead, so the token does not count as expired while the tests run.
  const token = [{ alg: "none" }, { exp: 4_000_000_000, "https://api.openai.com/auth": account }].map(part).join(".");
  const tokens = {
    id_token: `${token}.c2ln`,
    access_token: `${token}.c2ln`,
    refresh_token: "r",
    account_id: "made-up",
  };
  // Not recursive, so this fails if .codex exists already: call signIn once per home, before
  // anything else makes that folder.
  await mkdir(join(home, ".codex"));
  const file = { auth_mode: "chatgpt", tokens, last_refresh: new Date().toISOString() };
  await writeFile(join(home, ".codex/auth.json"), JSON.stringify(file));
}

describeWith("Codex and Claude Code", "the Codex provider", () => {
  // The columns are the test's name, the login answer (null for signed out), whether an API key is
  // allowed, the expected part of the status, and whether the check should end ready.
  test.for<[string, string | null, boolean, object, boolean]>([
    ["a plan", "Logged in using ChatGPT", false, { state: "ready", billing: "subscription", recovery: [] }, true],
    ["no sign-in", null, false, { state: "signed-out", command: "codex login", recovery: ["sign-in", "check"] }, false],
    ["an API key", "API key configured", false, { state: "api-key-only", billing: "api-key" }, false],
    ["an allowed API key", "API key configured", true, { state: "ready", billing: "api-key" }, true],
  ])("with %s", async ([, login, apiKeyAllowed, expected, isReady]) => {
    const { provider, codex } = await withCodex(login, apiKeyAllowed);
    const { status, runtime } = await provider.check();

    // The status of a check has no time of its own here, so the test adds checkedAt to satisfy the
    // schema. Parsing also proves that the status fits what crosses the IPC boundary.
    expect(providerDetailSchema.parse({ ...status, checkedAt: 0 })).toMatchObject({
      ...expected,
      version: expect.stringContaining("codex-cli"),
    });
    // The binary is handed out only when the provider is ready, so nothing can be run from a check
    // that failed.
    expect(runtime.binary).toBe(isReady ? codex : undefined);
    const models = status.models.map(({ value, order }) => [value, order]);
    // The expected order puts this model last when orders count up from 100: with three models it
    // is 102. Signed out, the list is empty.
    if (login) expect(models).toContainEqual(["codex:gpt-5.5", 99 + models.length]);
    else expect(models).toEqual([]);
  });

  // The first case writes settings that are broken TOML, and the key in the login file must be
  // found all the same. The second names the keychain as the store and writes no login file, so
  // the answer is a command that stores the login in a file.
  test.for<[string, string, boolean, object]>([
    ["in its file, whatever the settings say", "model = [", true, { state: "api-key-only" }],
    [
      "not in the keychain",
      `cli_auth_credentials_store = "keyring"`,
      false,
      { state: "unsupported", command: "codex login -c cli_auth_credentials_store=file" },
    ],
  ])("finds the sign-in where runs do: %s", async ([, settings, hasFile, expected]) => {
    const { codex, home } = await withCodex();
    await mkdir(join(home, ".codex"));
    await writeFile(join(home, ".codex/config.toml"), settings);
    if (hasFile) await writeFile(join(home, ".codex/auth.json"), JSON.stringify({ OPENAI_API_KEY: "made-up" }));
    // The machine has no keychain, so in the person's own home Codex says what it would say with one.
    const program = join(home, "codex");
    // Sends a login call to the real Codex when CODEX_HOME is set, and any other call to the
    // prepared one. That way the isolated home gets a true answer, while the person's home gets
    // the fixed one.
    const script = `#!/bin/sh
[ "$1" = login ] && [ -n "$CODEX_HOME" ] && exec '${findRealAgent("codex")}' "$@"
exec '${codex}' "$@"
`;
    await writeFile(program, script, { mode: 0o755 });
    const env = { TARN_CODEX_BIN: program, HOME: home };
    const { status } = await createCodexProvider({ env, apiKeyAllowed: () => false }).check();
    expect(status).toMatchObject(expected);
  });

  // A check alone has to fill the folder: no run is started here. The state database and the model
  // cache must be kept, and log files must not.
  test("keeps what runs would wait for in their new homes", async () => {
    const { home, provider, newHome } = await withCodex();
    await signIn(home);
    await provider.check();
    // If the check kept nothing, the folder would be missing and this read would fail the test.
    const names = await readdir(newHome);
    expect(names).toContainEqual(expect.stringMatching(/^state.*\.sqlite$/));
    expect(names).toContain("models_cache.json");
    expect(names).not.toContainEqual(expect.stringMatching(/^logs/));
  });

  test("tells how much of the plan is used", async () => {
    const { provider, codex, home } = await withCodex();
    await signIn(home);
    // The usage method is optional on a provider, hence the assertion.
    const usage = await provider.usage!({ binary: codex }, new AbortController().signal);

    // The 300 minutes are the 18000 seconds of the served plan divided by 60.
    const primary = { usedPercent: 42, windowDurationMins: 300, resetsAt: 1_800_000_000 };
    expect(providerUsageSchema.parse(usage)).toMatchObject({
      state: "ready",
      usage: { planType: "plus", primary, secondary: null, additionalLimits: [{ limitName: "Spark" }] },
    });
  });

  test("says that usage is unavailable when nobody is signed in", async () => {
    // No signIn here: the login command claims a ChatGPT account, but the home has no login file,
    // so the usage lookup has to fail.
    const { provider, codex } = await withCodex();
    await expect(provider.usage!({ binary: codex }, new AbortController().signal)).rejects.toThrow(
      "Codex subscription usage is unavailable. Try again later.",
    );
  });
});

// The path is named by the environment, yet no file is there; the runtime must stay empty.
test("a named program that is missing is not installed", async () => {
  const provider = createCodexProvider({ env: { TARN_CODEX_BIN: "/missing/codex" }, apiKeyAllowed: () => true });
  expect(await provider.check()).toMatchObject({ status: { state: "not-installed" }, runtime: {} });
});

test("runs get the models from 5.6 on, and the older ones that stay", () => {
  // "gpt-10.1-mini" guards against comparing versions as text, where "10" would sort before "5".
  // The last two are older than 5.6 and offered by exception.
  const offered = ["gpt-5.6", "gpt-6", "gpt-10.1-mini", "gpt-5.5", "gpt-5.4-mini"];
  // Close misses: "gpt-5.4" differs from an offered name only by its missing "-mini", and
  // "gpt-5.10x" has a letter stuck to its version.
  const others = ["gpt-5", "gpt-5.4", "gpt-5-codex", "gpt-5.10x", "o3"];
  // Filtering keeps the order, so the equality shows that all offered names pass and none of the
  // others do.
  expect([...offered, ...others].filter(isCodexSubscriptionModel)).toEqual(offered);
});

test("a limit counts as reached when Codex says so, or a window is full", () => {
  const limit = (usedPercent: number, more?: object) => ({ primary: { usedPercent }, ...more });
  // Results go through the shared schema as well, so a parser result that no longer fits it fails
  // here too.
  const read = (rateLimits: object, rateLimitsByLimitId?: object) =>
    codexUsageSchema.parse(parseCodexUsage({ rateLimits, rateLimitsByLimitId }, new Date()));

  // At 99 percent, with nothing said by Codex, both flags stay null, meaning unknown and not
  // false. At 100 they are filled in from the window.
  expect(read(limit(99))).toMatchObject({ allowed: null, limitReached: null });
  expect(read(limit(100))).toMatchObject({ allowed: false, limitReached: true });
  // A reached type counts even with the window at 5 percent.
  expect(read(limit(5, { rateLimitReachedType: "credits" }))).toMatchObject({ limitReached: true });
  // The entry under "codex" is the main limit, so it is left out of the additional ones and "fast"
  // remains alone.
  expect(read({}, { codex: limit(1), fast: limit(2) }).additionalLimits).toMatchObject([{ limitName: "fast" }]);
  expect(() => read({}, { codex: {} })).toThrow("Codex did not return subscription usage.");
});

test("an older Codex's usage is read from the account service, as far as it tells", async () => {
  // The usage of 130 percent must be clamped to 100, and 600 seconds become 10 minutes. One
  // additional limit lacks its metered_feature and the other is no object, so both are dropped
  // without failing the answer.
  const answer = { rate_limit: used(130, 600), additional_rate_limits: [{ limit_name: "No feature" }, "odd"] };
  const { url, requests } = await modelServer([], { "/backend-api/wham/usage": answer });
  // The third argument replaces the service's own address, so the request goes to the local
  // server.
  const usage = await fetchChatGptUsage({ access: "made-up" }, new AbortController().signal, url);

  expect(codexUsageSchema.parse(usage)).toMatchObject({
    primary: { usedPercent: 100, windowDurationMins: 10 },
    planType: null,
    additionalLimits: [],
    resetCreditsAvailable: 0,
  });
  // Header names arrive in lower case on the server's side.
  expect(requests[0]!.headers).toMatchObject({ authorization: "Bearer made-up", originator: "tarnwick" });
});
