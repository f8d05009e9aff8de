/*
 * Checks what recorded model calls add up to in dollars, and when a budget then refuses new work.
 * A helper opens temporary stores, starts a run for each call it records and ends that run unless
 * told not to; the assertions then read the sums back through the spending and pricing classes.
 * Several tests move a faked clock between records, so the order of clock changes and calls
 * decides on which day or month an amount falls.
 */
import { expect, test, vi } from "vitest";
import { spendOverviewSchema } from "#ipc/usage.ts";
import { CATALOG_DAY, MODEL_CATALOG, setClock } from "#test/model-catalog.ts";
import { temporaryThreads } from "#test/threads.ts";
import { Settings } from "../storage/settings.ts";
import { PRICE_REFRESH_MS, PriceCatalog } from "./catalog.ts";
import { RunPricing } from "./run-costs.ts";
import { DeviceSpend, SpendBudgetExceeded } from "./spend.ts";
import { DeviceUsage, Usage } from "./usage.ts";
import type { ModelCall } from "./usage-write.ts";

/**
 * Rates are per million tokens, so M input tokens at a rate of 1 cost one dollar.
 */
const M = 1_000_000;
const API = "api:openai/gpt-9";

type CallDetails = Partial<Omit<ModelCall, "status">> & { status?: string; ended?: boolean; inputTokens?: number };

async function withSpend() {
  const stores = await temporaryThreads();
  const { database, start } = stores;
  const settings = new Settings(database);
  // Every model but gpt-9 has no rates here, which is how the tests get a cost that is not known.
  const catalog = { rates: ({ model }: { model: string }) => (model === "gpt-9" ? { input: 1 } : null) };
  const usage = new Usage(database);
  const end = (id: string) =>
    void database.sqlite.prepare("UPDATE runs SET status = 'done', ended_at = '2026' WHERE id = ?").run(id);
  // Both spenders share one database and one settings store, so a budget set through spend binds
  // hosted too.
  return {
    ...stores,
    settings,
    usage,
    end,
    device: new DeviceUsage(database),
    spend: new DeviceSpend({ database, settings, catalog }),
    hosted: new DeviceSpend({ database, settings, catalog, ownServer: () => "https://models.example.com/v1" }),
    /** Records a call of a new run, which has ended unless it is said to be at work. */
    call(engineId: string, { status = "complete", ended = true, inputTokens = M, ...more }: CallDetails = {}) {
      // "api:custom-openai/qwen3:8b" gives "qwen3:8b"; "codex:gpt-9" has no slash, so its prefix
      // is cut off instead.
      const model = engineId.split("/").at(-1)!.replace("codex:", "");
      const run = start({ intent: { prompt: "Go", engineId, model } }).firstRun;
      // The details are spread last, so a caller's own tokens, even undefined, replace the default
      // ones.
      const payload = { callId: "c", status: status as "complete", tokens: { inputTokens }, ...more };
      usage.record(run.id, { kind: "modelCall", payload });
      if (ended) end(run.id);
      return run.id;
    },
  };
}

test("the overview sums up calls by day, month, provider and project", async () => {
  setClock("2026-03-14T23:59:00Z");
  const { call, device, project, spend } = await withSpend();
  call(API);
  call("codex:gpt-9");
  vi.setSystemTime("2026-02-28T12:00:00Z");
  call(API);
  call("api:custom-openai/qwen3:8b");
  vi.setSystemTime("2026-03-16T12:00:00Z");
  call(API);
  // The clock was wrong, and is set right: what it dated ahead counts when that time comes.
  vi.setSystemTime("2026-03-15T12:00:00Z");
  call("api:groq/odd", { status: "incomplete" });
  // This costs 3 dollars: 2M of input and 1M of cache reads, for which the catalog has no rate of
  // their own. It belongs to no run, so it is in the totals but not in the project's 2 dollars.
  device.record("d", "shell_command", {
    engineId: API,
    model: "gpt-9",
    inputTokens: 2 * M,
    cacheRead: M,
    outputTokens: 0,
  });

  const overview = await spend.overview();
  // A missing field makes the parse throw, and a dropped or changed one makes the two objects
  // differ.
  expect(spendOverviewSchema.parse(overview)).toEqual(overview);
  const groq = { apiUsd: 0, unknownApiCosts: 1 };
  // The total of 5 is one dollar each from 14 March and 28 February, plus 3 from the device
  // record. The call dated 16 March is left out; the month loses February's dollar and today also
  // that of the 14th.
  expect(overview).toMatchObject({
    budgets: { dailyUsd: null, monthlyUsd: null },
    totals: {
      apiUsd: 5,
      unknownApiCosts: 1,
      subscriptionCalls: 1,
      localCalls: 1,
      unknownProvenance: 0,
      inputTokens: 8 * M,
    },
    month: { apiUsd: 4, localCalls: 0 },
    today: { apiUsd: 3, subscriptionCalls: 0 },
    providers: [{ id: "openai", apiUsd: 5 }, { id: "codex" }, { id: "groq", ...groq }, { id: "ollama" }],
    projects: [{ id: project.id, label: project.name, apiUsd: 2, subscriptionCalls: 1 }],
  });
});

test("a budget pauses new paid work alone, when it is spent or may be", async () => {
  setClock("2026-02-28T12:00:00Z");
  const { call, end, hosted, spend } = await withSpend();
  const refusal = (engineId = API) => {
    try {
      spend.assertCanStart(engineId);
    } catch (error) {
      // An error of another class fails the test here instead of passing for a refusal.
      expect(error).toBeInstanceOf(SpendBudgetExceeded);
      return (error as Error).message;
    }
    return null;
  };
  call("api:groq/odd");
  expect(refusal()).toBeNull();
  expect(spend.setBudgets({ dailyUsd: null, monthlyUsd: 2 })).toEqual({ dailyUsd: null, monthlyUsd: 2 });
  const unknown = (period: string) =>
    `New API work is paused: recorded ${period} usage has unknown costs. Review Usage & budgets or disable that budget to continue.`;
  const reached = (period: string, limit: string) =>
    `New API work is paused: the ${period} API budget of $${limit} has been reached. Review Usage & budgets to continue.`;
  expect(refusal()).toBe(unknown("monthly"));

  // The new month leaves the call of unknown cost behind. One dollar is under the limit of 2, and
  // the second call reaches it, which is enough to refuse.
  vi.setSystemTime("2026-03-01T00:00:00Z");
  call(API);
  expect(refusal()).toBeNull();
  call(API);
  expect(refusal()).toBe(reached("monthly", "2.00"));
  const free = ["codex:gpt-9", "api:custom-openai/a", "api:custom/a", ""];
  expect(free.map((engineId) => refusal(engineId))).toEqual(free.map(() => null));
  // The same engine id was free a line ago; with a server address given, its work counts as paid.
  expect(hosted.whyNotStart("api:custom/a")).toBe(reached("monthly", "2.00"));
  expect(refusal("api:elevenlabs/budget-check")).toBe(reached("monthly", "2.00"));
  spend.worksOnApiKey = (provider) => provider === "codex";
  expect(refusal("codex:gpt-9")).toBe(reached("monthly", "2.00"));
  expect(refusal("claude-code:opus")).toBeNull();

  spend.setBudgets({ dailyUsd: 2.5, monthlyUsd: null });
  // Today's spending is 2 of 2.50. Neither this call without tokens, nor a failed one, nor one on
  // a local model makes the sum doubtful.
  const working = call(API, { status: "started", ended: false, inputTokens: 0 });
  expect(refusal()).toBeNull();
  end(working);
  call(API, { status: "failed", inputTokens: 0 });
  call("api:custom/a");
  expect(refusal()).toBeNull();
  // The known sum is still 2 dollars, yet one unpriced paid call is enough to pause work.
  call("api:groq/odd");
  expect(refusal()).toBe(unknown("daily"));
  expect(() => spend.setBudgets({ dailyUsd: -1, monthlyUsd: null })).toThrow();
});

test("what runs would have cost counts what a subscription covers, and says what is not known", async () => {
  const { call, spend, usage } = await withSpend();
  // The first run comes to 3 dollars, 1 for its call and 2 for the later summary record; adding
  // both records would give 4. A run that does not exist gets no entry at all.
  const ids = [call("codex:gpt-9"), call("codex:new"), call("api:custom-openai/a", { status: "failed" }), "no-run"];
  // The record of a run's summaries replaces the one before.
  for (const inputTokens of [M, 2 * M])
    usage.record(ids[0]!, { kind: "direct", payload: { kind: "summarizer", payload: { inputTokens } } });
  const costs = spend.effectiveForRuns(ids);
  expect(ids.map((id) => costs.get(id))).toEqual([
    { costUsd: 3, unknownCosts: 0 },
    { costUsd: 0, unknownCosts: 1 },
    { costUsd: 0, unknownCosts: 0 },
    undefined,
  ]);
});

test.each([
  { status: "started", ended: false, costUsd: 0 },
  { status: "started", ended: true, costUsd: 2 },
  { status: "incomplete", ended: true, costUsd: 2 },
  { status: "failed", ended: true, costUsd: 0 },
  { status: "complete", ended: true, costUsd: 2, usageUnknown: true },
])(
  "a call that is $status, in a run that has ended: $ended, costs what was sent if nobody told what it used",
  async (at) => {
    const { call, spend } = await withSpend();
    // Without the explicit undefined the helper would fill in M tokens, and the estimate would not
    // be needed.
    const id = call(API, { ...at, tokens: undefined, estimate: { inputTokens: 2 * M } });
    expect(spend.effectiveForRuns([id]).get(id)).toEqual({ costUsd: at.costUsd, unknownCosts: 0 });
    // An estimated amount is counted in dollars and also marked as unknown in the overview, while
    // the figures per run report no unknown cost.
    const doubtful = at.costUsd > 0 ? 1 : 0;
    expect((await spend.overview()).today).toMatchObject({ apiUsd: at.costUsd, unknownApiCosts: doubtful });
    spend.setBudgets({ dailyUsd: 2, monthlyUsd: null });
    expect(spend.whyNotStart(API) !== null).toBe(at.costUsd === 2);
  },
);

test("work that goes on over midnight counts on each day with what it used there", async () => {
  setClock("2026-01-31T23:00:00Z");
  const { call, spend, usage } = await withSpend();
  const id = call("codex:gpt-9", { status: "partial", ended: false, tokens: { inputTokens: 10 * M } });
  // With this receipt the codex calls count as paid by key, including the one recorded before it.
  const credential = { kind: "credential", payload: { credentialKind: "api-key", agentsOnApiKey: ["codex"] } };
  usage.record(id, { kind: "direct", payload: credential });
  // Each revision updates the same call "c" and carries its whole count so far, not what was
  // added.
  const grow = (revision: number, inputTokens: number, more = {}) =>
    usage.record(id, { kind: "modelCall", payload: { callId: "c", revision, tokens: { inputTokens }, ...more } });
  vi.setSystemTime("2026-01-31T23:59:00Z");
  grow(1, 30 * M, { status: "partial" });
  expect((await spend.overview()).today.apiUsd).toBe(30);
  spend.setBudgets({ dailyUsd: 20, monthlyUsd: null });
  expect(spend.whyNotStart(API)).not.toBeNull();

  vi.setSystemTime("2026-02-01T00:05:00Z");
  grow(2, 31 * M, { status: "partial" });
  grow(3, 32 * M);
  const { month, today, totals } = await spend.overview();
  // The call stood at 30M before midnight and ends at 32M, so the new day and month get 2 dollars
  // and the total is 32.
  expect([today.apiUsd, month.apiUsd, totals.apiUsd]).toEqual([2, 2, 32]);
  expect(spend.whyNotStart(API)).toBeNull();
  // The agent says at last what it cost, which was half of that.
  grow(4, 32 * M, { cost: 16 });
  // The 16 dollars are shared out by tokens: 2M of 32M fell on this day, which makes 1 dollar.
  expect((await spend.overview()).today.apiUsd).toBe(1);
});

test("a new price list changes no cost of the past, also when it is without the model", async () => {
  setClock(CATALOG_DAY);
  const { call, database, settings } = await withSpend();
  const prices = new PriceCatalog({ settings });
  const download = (cost: object | null) => async () => ({
    ...MODEL_CATALOG,
    openai: { models: cost ? { "gpt-9": { id: "gpt-9", cost } } : {} },
  });
  const never = { signal: new AbortController().signal };
  const stores = { database, settings, catalog: prices };
  // New instances for each reading keep amounts remembered by earlier ones out of the result.
  // Reading also freezes the run's cost, as costsForRuns stores what it has newly priced.
  const costs = async (id: string) => {
    const run = { id, engineId: API, model: "gpt-9", status: "done" } as const;
    const [spend, pricing] = [new DeviceSpend(stores), new RunPricing(stores)];
    const inThread = pricing.costsForRuns([run]).get(id)!.cost;
    return [inThread, spend.effectiveForRuns([id]).get(id)!.costUsd, (await spend.overview()).today.apiUsd];
  };
  await prices.refreshIfStale(download({ input: 1 }), never);
  const first = call(API);
  expect(await costs(first)).toEqual([1, 1, 1]);
  vi.setSystemTime(Date.now() + PRICE_REFRESH_MS);
  await prices.refreshIfStale(download({ input: 10 }), never);
  const second = call(API);
  // Today's sum is 11 in both rows, since both calls are recorded before either row is read.
  expect([await costs(first), await costs(second)]).toEqual([
    [1, 1, 11],
    [10, 10, 11],
  ]);
  vi.setSystemTime(Date.now() + PRICE_REFRESH_MS);
  await prices.refreshIfStale(download(null), never);
  // With the frozen costs gone, the amounts must be worked out again, from the rates that held
  // when each call was recorded.
  database.sqlite.exec("DELETE FROM run_cost_snapshots");
  expect([await costs(first), await costs(second)]).toEqual([
    [1, 1, 11],
    [10, 10, 11],
  ]);
});
