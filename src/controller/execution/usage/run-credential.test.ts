/*
 * Follows money from the recorded credential to the totals of the day and of the run. One run gets
 * a credential that lists the agents on an API key, then four calls: the lead's, two helpers' on
 * other terms, and one to the person's own server. The sums show which of them are billed.
 */
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { RunPricing } from "../../pricing/run-costs.ts";
import { DeviceSpend } from "../../pricing/spend.ts";
import { Usage } from "../../pricing/usage.ts";
import { Settings } from "../../storage/settings.ts";
import { agentsOnApiKeyOf, recordRunCredential } from "./run-credential.ts";

/** A model of a service that the person pays for, behind an address of their own. */
const OWN = "api:custom/qwen";
/**
 * The rate below is 2 for a million input tokens, so a paid call that names no cost comes to 2.
 */
const tokens = { inputTokens: 1_000_000 };

test("the person pays for an agent on an API key, by what it says or by its maker's prices", async () => {
  const { database, submit } = await temporaryRuns();
  const usage = new Usage(database);
  const catalog = { rates: () => ({ input: 2 }) };
  const settings = new Settings(database);
  const spend = new DeviceSpend({ database, settings, catalog, ownServer: () => "https://models.example.com/v1" });
  const pricing = new RunPricing({ database, catalog });
  const agent = (provider: string, billing?: "api-key", value = "") => {
    return { provider, runtime: billing ? { billing } : {}, option: { value } };
  };
  const engineId = "claude-code:opus";
  const run = submit({ engineId, model: "opus" });
  const record = (callId: string, call: object) =>
    usage.record(run.id, { kind: "modelCall", payload: { callId, status: "complete", tokens, ...call } });

  // The codex agent has no API key and is no own server, so it adds nothing to the list.
  recordRunCredential(usage, run.id, {
    generation: 1,
    engineId,
    provider: "claude",
    installationId: "here",
    agentsOnApiKey: agentsOnApiKeyOf([agent("claude", "api-key"), agent("codex"), agent("api", undefined, OWN)], spend),
  });
  record("lead", { cost: 5 });
  record("worker", { role: "subagent" });
  record("other", { role: "subagent", engineId: "codex:gpt-9", model: "gpt-9" });

  record("own", { role: "subagent", engineId: OWN, model: "qwen" });
  const { providers, today } = await spend.overview();
  // 5 as the lead says, 2 for the claude helper and 2 for the own server make 9. The codex call is
  // the one on a subscription.
  expect(today).toMatchObject({ apiUsd: 9, subscriptionCalls: 1, localCalls: 0 });
  expect(providers.map(({ id, apiUsd }) => [id, apiUsd])).toEqual([
    ["claude", 7],
    ["custom-openai", 2],
    ["codex", 0],
  ]);
  // The costs of the run include its helpers: the same 5 + 2 + 2.
  const costs = pricing.costsForRuns([{ ...run, engineId, model: "opus" }]).get(run.id);
  expect(costs).toMatchObject({ billableCost: 9, costBasis: "api-key", credentialKind: "api-key" });
});
