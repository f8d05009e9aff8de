/*
 * Checks what runs cost, from the receipts written for them to the figures that RunPricing gives
 * back. Receipts go through Usage into a temporary database, and its onRecorded hook tells the
 * pricing of each one. Prices come from a plain object that a test may change midway, which shows
 * whether a cost is already settled or still follows the price list. The order of steps matters: a
 * run gets its receipts, is brought to its end, and is then frozen or asked for its cost.
 */
import { describe, expect, test, vi } from "vitest";
import type { RunIntent, RunStatus } from "#ipc/runs.ts";
import type { ModelRates } from "#lib/ai-models/catalog-rules.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryRuns } from "#test/runs.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";
import { pricedUsageEvent, RunPricing } from "./run-costs.ts";
import { Usage } from "./usage.ts";
import { UsageLedger } from "./usage-ledger.ts";
import type { ModelCall, UsageWrite } from "./usage-write.ts";

/**
 * Rates are for a million tokens, so this many tokens cost just the rate: 1 for the input of
 * gpt-9, 10 for its output.
 */
const M = 1_000_000;
const API = { engineId: "api:openai/gpt-9", model: "gpt-9" };
const CODEX = { engineId: "codex:gpt-9", model: "gpt-9" };
const LOCAL = { engineId: "api:custom-openai/qwen3:8b", model: "qwen3:8b" };
/**
 * The 0 in here belongs to the credential and not to a call: a run with this receipt still costs
 * 11, of which 0 is billable.
 */
const CREDENTIAL = { kind: "credential", payload: { credentialKind: "desktop-local", providerCost: 0 } };

const direct = (payload: Record<string, unknown>): UsageWrite => ({ kind: "direct", payload });
/**
 * The id is the same unless a test gives another, so a run with several calls must name the others
 * itself.
 */
const call = (payload: Partial<ModelCall>): UsageWrite => ({
  kind: "modelCall",
  payload: { callId: "c", status: "complete", ...payload },
});

/**
 * No price for cached tokens is given, so they cost as much as input: a million read and a million
 * written come to 2.
 */
const PRICES = { "gpt-9": { input: 1, output: 10 }, long: { input: 1, longPrompt: { input: 2 } } };

/**
 * The default is a fresh copy for each call, so a test that replaces a price does not change it
 * for the next one.
 */
async function withPrices(rates: Record<string, ModelRates> = { ...PRICES }) {
  const stores = await temporaryRuns();
  const { database, bring, submit } = stores;
  const usage = new Usage(database);
  // Looks the price up anew each time, by the model alone. The time of use is ignored, so a
  // changed rate holds at once for whatever is not settled yet.
  const pricing = new RunPricing({ database, catalog: { rates: ({ model }) => rates[model] ?? null } });
  // Must be set before the first receipt is recorded, or the pricing would not hear of those that
  // come after a run's end.
  usage.onRecorded = (runId, write) => pricing.receiptRecorded(runId, write);
  return {
    ...stores,
    rates,
    usage,
    pricing,
    /** A run on the model, with these receipts. */
    run(intent: Partial<RunIntent>, ...writes: UsageWrite[]) {
      const run = submit(intent);
      for (const write of writes) usage.record(run.id, write);
      return run.id;
    },
    end: (id: string) => void bring({ id } as Parameters<typeof bring>[0], "done"),
    // The status is read anew at each call, because a test moves the run on between two looks. An
    // intent without an engine or a model passes null for it, not the default.
    costsOf(id: string, { engineId, model }: Partial<RunIntent> = API) {
      const { status } = database.sqlite.prepare("SELECT status FROM runs WHERE id = ?").get(id) as {
        status: RunStatus;
      };
      return pricing.costsForRuns([{ id, engineId: engineId ?? null, model: model ?? null, status }]).get(id);
    },
  };
}

describe("the cost of a run", () => {
  const tokens = { inputTokens: M, outputTokens: M };
  // Stands for helpers paid with a key inside a subscription's run. There the run costs 11, the
  // prompt's classification 11, the last summary 1 and the narration 0.5, which makes 23.5.
  // Without the run's own 11, 12.5 is billable. The first summary is replaced by the last, and the
  // contextManifest is no model call.
  const helper = { ...API, provider: "openai", credentialKind: "api-key", status: "complete" };
  // The longer price goes by the single prompt: 300,000 tokens at 2 cost 0.6, and three prompts of
  // 100,000 at 1 cost 0.3, which makes 0.9. In the row with searches, 50,000 tokens cost 0.05 and
  // five searches the other 0.05. In the row with workers, the sum for "w" is left out because its
  // call is on record, while "x" has only its sum, so 11 and 11 make 22.
  test.each<[string, Partial<RunIntent>, UsageWrite[], object]>([
    ["by its tokens", API, [call({ tokens })], { cost: 11, billableCost: 11, costBasis: "api-key" }],
    [
      "on a subscription",
      CODEX,
      [call({ tokens }), direct(CREDENTIAL)],
      { cost: 11, billableCost: 0, costBasis: "subscription", credentialKind: "desktop-local" },
    ],
    ["on this machine", LOCAL, [call({ tokens })], { cost: 0, billableCost: 0, costBasis: "local" }],
    [
      "of a model without a price",
      { engineId: "api:openai/new", model: "new" },
      [call({ tokens })],
      { cost: null, billableCost: null, costBreakdown: {} },
    ],
    [
      "of a model without a price, whose caller states 0 because it knows none",
      { engineId: "api:openai/new", model: "new" },
      [call({ tokens, providerCost: 0 })],
      { cost: null, billableCost: null },
    ],
    [
      "of a subscription's model without a price",
      { engineId: "codex:new", model: "new" },
      [call({ tokens })],
      { cost: null, billableCost: 0 },
    ],
    [
      "with a prompt that costs more for its length, and one of the same length in parts",
      { engineId: "api:google/long", model: "long" },
      ["whole", "1", "2", "3"].map((callId, part) =>
        call({ callId, tokens: { inputTokens: part === 0 ? 300_000 : 100_000 } }),
      ),
      { cost: 0.9 },
    ],
    [
      "with searches, whose fee is known of some providers alone",
      API,
      [
        call({ role: "webSearch", searches: 5, tokens: { inputTokens: 50_000 } }),
        call({ callId: "d", searches: 1, provider: "google", tokens }),
      ],
      { costBreakdown: { run: 11, webSearch: 0.1 }, usageAccounting: { status: "partial" } },
    ],
    [
      "that worked faster for more money than the price list tells",
      { ...API, speed: "fast" },
      [call({ tokens })],
      { cost: 11, usageAccounting: { status: "partial", startedCalls: 1, completedCalls: 1 } },
    ],
    ["that never called a model", API, [], { cost: 0, billableCost: 0, usageAccounting: null }],
    [
      "with cached prompts, at the price of others",
      API,
      [call({ tokens: { cacheRead: M, cacheCreate: M } })],
      { cost: 2 },
    ],
    ["whose model did not say what it used", API, [call({})], { cost: null }],
    [
      "with a call that was cut off",
      API,
      [call({ tokens }), call({ callId: "d", status: "started" })],
      { cost: 11, usageAccounting: { status: "partial", startedCalls: 2, completedCalls: 1 } },
    ],
    [
      "with its helpers, each paid in its own way",
      CODEX,
      [
        call({ tokens }),
        direct({ kind: "classification", purpose: "prompt", ...helper, ...tokens }),
        direct({ kind: "classification", purpose: "response", ...helper, status: "failed", usageUnknown: true }),
        direct({ kind: "summarizer", payload: { ...helper, tokens } }),
        direct({ kind: "summarizer", payload: { ...helper, tokens: { inputTokens: M } } }),
        direct({ kind: "narration", payload: { provider: "elevenlabs", cost: "0.5" } }),
        direct({ kind: "contextManifest", payload: { cost: 9 } }),
      ],
      {
        cost: 23.5,
        billableCost: 12.5,
        costBreakdown: { run: 11, classification: 11, responseClassification: 0, summarizer: 1, narration: 0.5 },
        usageAccounting: { status: "partial", startedCalls: 1, completedCalls: 1 },
      },
    ],
    [
      "with a worker whose calls and their sum are both on record",
      API,
      [
        call({ callId: "w1", role: "subagent", workerId: "w", tokens }),
        direct({ kind: "subagent", payload: { workerId: "w", tokens } }),
        direct({ kind: "subagent", payload: { workerId: "x", tokens } }),
      ],
      { costBreakdown: { run: 0, subagent: 22 } },
    ],
  ])("%s", async (_name, intent, writes, costs) => {
    const { costsOf, end, run } = await withPrices();
    const id = run(intent, ...writes);
    end(id);
    expect(costsOf(id, intent)).toMatchObject(costs);
    // The second look must agree with the first, which may have stored the cost of the ended run.
    expect(costsOf(id, intent)).toMatchObject(costs);
    // Without an engine id the run gets no entry at all, rather than one with a cost of null.
    expect(costsOf(id, { model: "gpt-9" })).toBeUndefined();
  });
});

test("a cost is frozen at the run's end; what comes later is added at the price of its day", async () => {
  const { costsOf, end, pricing, rates, run, usage } = await withPrices();
  const id = run(API, call({ tokens: { inputTokens: M } }));
  expect(costsOf(id)).toMatchObject({ cost: 1, usageAccounting: { status: "complete" } });
  end(id);
  pricing.freeze(id);
  rates["gpt-9"] = { input: 3 };
  // Freezing again at the new price of 3 must not touch the 1 that is already kept.
  pricing.freeze(id);
  expect(costsOf(id)).toMatchObject({ cost: 1 });

  const late = { kind: "classification", purpose: "response", ...API, inputTokens: M };
  const write = { ...direct(late), writeId: "late" } as UsageWrite;
  // Both writes bear the same writeId, so they count as one receipt.
  for (let time = 0; time < 2; time++) usage.record(id, write);
  // Telling the pricing once more of the same receipt adds nothing either: 1 from before and 3 for
  // the late call stay 4.
  pricing.receiptRecorded(id, write);
  expect(costsOf(id)).toMatchObject({ cost: 4, costBreakdown: { run: 1, responseClassification: 3 } });
});

test("a cost that is not known is settled when the catalog tells the price", async () => {
  // The empty object is the one that the price lookup reads, so a rate set on it later reaches the
  // pricing.
  const { costsOf, end, pricing, rates, run, sqlite } = await withPrices({});
  const id = run(API, call({ tokens: { inputTokens: M } }));
  end(id);
  pricing.freeze(id);
  // The spy still calls the real method; it only counts the reads from here on.
  const read = vi.spyOn(UsageLedger.prototype, "recordsOf");
  expect(costsOf(id)).toMatchObject({ cost: null });
  // Else every look at a thread would read all calls of such runs.
  expect(read).not.toHaveBeenCalled();
  rates["gpt-9"] = { input: 2 };
  expect(costsOf(id)).toMatchObject({ cost: 2 });
  // The look before has settled the cost at 2, so a later price no longer changes it.
  rates["gpt-9"] = { input: 4 };
  expect(costsOf(id)).toMatchObject({ cost: 2 });
  expect(sqlite.prepare("SELECT cost, billable_cost AS billable FROM run_cost_snapshots").all()).toEqual([
    { cost: 2, billable: 2 },
  ]);
});

test("a prompt that a working run took along, and gave back, costs what its own turn costs", async () => {
  const { bring, costsOf, end, run, runs, sqlite, usage } = await withPrices();
  const working = run(API);
  bring(runs.get(working), "running");
  const taken = run({ ...API, queueIntent: "current_work" });
  expect(runs.claimCurrentWork(working, taken, true)).toBe(true);
  expect(costsOf(taken)).toMatchObject({ cost: 0 });
  // The 0 is told but not stored, since the prompt may still come back and run on its own.
  expect(sqlite.prepare("SELECT count(*) AS count FROM run_cost_snapshots").get()).toEqual({ count: 0 });

  // The working run ends without having delivered the prompt, and only then is it given back.
  end(working);
  expect(runs.restoreUndeliveredPrompts(working)).toEqual([taken]);
  usage.record(taken, call({ tokens: { inputTokens: M } }));
  end(taken);
  expect(costsOf(taken)).toMatchObject({ cost: 1 });
});

test("an engine's own figures count where the ledger has less", async () => {
  const { bring, costsOf, database, run, runs } = await withPrices();
  const bus = createSqliteRunBus(database);
  const id = run(CODEX, call({ tokens: { inputTokens: 5 } }));
  const asked = run(
    CODEX,
    call({ callId: "first", tokens: { inputTokens: M } }),
    call({ callId: "next", tokens: { inputTokens: M } }),
  );
  // Less than the two million tokens on record for the second run, but far more than the 5 of the
  // first. So the engine's 0.7 holds for the first, and the ledger's 2 for the second in place of
  // 0.1.
  const usage = { inputTokens: M, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
  const sizes = { contextWindow: 200_000, contextTokens: 900 };
  for (const [runId, cost] of [
    [id, 0.7],
    [asked, 0.1],
  ] as const) {
    bring(runs.get(runId), "running");
    const result = { outcome: "done" as const, usage, elapsedMs: 1, model: "gpt-9", cost, ...sizes };
    // The result is published while the run is still running, so that it is there when the run is
    // done.
    await bus.publish(runId, { kind: "done", data: { result } });
    runs.transition(runId, "done");
  }
  expect(costsOf(id, CODEX)).toMatchObject({ cost: 0.7, billableCost: 0, ...sizes });
  // Its last engine counted only what came after the question.
  expect(costsOf(asked, CODEX)).toMatchObject({ cost: 2 });
});

test("a usage event is priced as it comes, and stays as it is when that fails", async () => {
  const { pricing, run } = await withPrices();
  const log = vi.fn();
  const id = run(CODEX);
  const data = { inputTokens: M, outputTokens: 0, cacheRead: 0, cacheCreate: 0, contextTokens: 10 };
  const event: TarnEvent = { kind: "usage", data };
  const costs = { cost: 1, billableCost: 0, costBasis: "subscription", costBreakdown: { run: 1 } };
  // No receipt was recorded for this run: the 1 comes from the event's own million input tokens,
  // and the model from the run.
  expect(pricedUsageEvent(pricing, id, event, log)).toEqual({ kind: "usage", data: { ...data, ...costs } });
  expect(pricedUsageEvent(pricing, run({}), event, log)).toEqual(event);
  const broken = {
    liveUsage: () => {
      throw new Error("No.");
    },
  };
  // The very same object comes back, not a copy, and the error does not reach the caller.
  expect(pricedUsageEvent(broken, id, event, log)).toBe(event);
  // The two events before used this log too, so a single call also shows that neither of them
  // failed.
  expect(log).toHaveBeenCalledExactlyOnceWith(
    `Could not price a usage event for run ${id}; it keeps the engine's own figures.`,
    new Error("No."),
  );
});
