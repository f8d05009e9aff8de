import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { RunPricing } from "../../pricing/run-costs.ts";
import { DeviceSpend } from "../../pricing/spend.ts";
import { Usage } from "../../pricing/usage.ts";
import { Settings } from "../../storage/settings.ts";
import { agentsOnApiKeyOf, recordRunCredential } from "./run-credential.ts";

const tokens = { inputTokens: 1_000_000 };

test("the person pays for an agent on an API key, by what it says or by its maker's prices", async () => {
  const { database, submit } = await temporaryRuns();
  const usage = new Usage(database);
  const catalog = { rates: () => ({ input: 2 }) };
  const spend = new DeviceSpend({ database, settings: new Settings(database), catalog });
  const pricing = new RunPricing({ database, catalog });
  const agent = (provider: string, billing?: "api-key") => {
    return { provider, runtime: billing ? { billing } : {} };
  };
  const engineId = "claude-code:opus";
  const run = submit({ engineId, model: "opus" });
  const record = (callId: string, call: object) =>
    usage.record(run.id, { kind: "modelCall", payload: { callId, status: "complete", tokens, ...call } });

  recordRunCredential(usage, run.id, {
    generation: 1,
    engineId,
    provider: "claude",
    installationId: "here",
    agentsOnApiKey: agentsOnApiKeyOf([agent("claude", "api-key"), agent("codex")]),
  });
  record("lead", { cost: 5 });
  record("worker", { role: "subagent" });
  record("other", { role: "subagent", engineId: "codex:gpt-9", model: "gpt-9" });

  expect((await spend.overview()).today).toMatchObject({ apiUsd: 7, subscriptionCalls: 1 });
  const costs = pricing.costsForRuns([{ ...run, engineId, model: "opus" }]).get(run.id);
  expect(costs).toMatchObject({ billableCost: 7, costBasis: "api-key", credentialKind: "api-key" });
});
