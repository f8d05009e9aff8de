import { expect, test, vi } from "vitest";
import { spendOverviewSchema } from "#ipc/usage.ts";
import { setClock } from "#test/model-catalog.ts";
import { temporaryThreads } from "#test/threads.ts";
import { Settings } from "../storage/settings.ts";
import { DeviceSpend, SpendBudgetExceeded } from "./spend.ts";
import { DeviceUsage, Usage } from "./usage.ts";

const M = 1_000_000;
const API = "api:openai/gpt-9";

async function withSpend() {
  const stores = await temporaryThreads();
  const { database, start } = stores;
  const settings = new Settings(database);
  const catalog = { rates: ({ model }: { model: string }) => (model === "gpt-9" ? { input: 1 } : null) };
  const usage = new Usage(database);
  const end = (id: string) =>
    void database.sqlite.prepare("UPDATE runs SET status = 'done', ended_at = '2026' WHERE id = ?").run(id);
  return {
    ...stores,
    usage,
    end,
    device: new DeviceUsage(database),
    spend: new DeviceSpend({ database, settings, catalog }),
    /** Records a call of a new run, which has ended unless it is said to be at work. */
    call(engineId: string, { status = "complete", ended = true, inputTokens = M } = {}) {
      const model = engineId.split("/").at(-1)!.replace("codex:", "");
      const run = start({ intent: { prompt: "Go", engineId, model } }).firstRun;
      const payload = { callId: "c", status: status as "complete", tokens: { inputTokens } };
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
  // The clock is set back, and what was spent before stays spent.
  vi.setSystemTime("2026-03-15T12:00:00Z");
  call("api:groq/odd", { status: "incomplete" });
  device.record("d", "shell_command", {
    engineId: API,
    model: "gpt-9",
    inputTokens: 2 * M,
    cacheRead: M,
    outputTokens: 0,
  });

  const overview = await spend.overview();
  expect(spendOverviewSchema.parse(overview)).toEqual(overview);
  const groq = { apiUsd: 0, unknownApiCosts: 1 };
  expect(overview).toMatchObject({
    budgets: { dailyUsd: null, monthlyUsd: null },
    totals: {
      apiUsd: 6,
      unknownApiCosts: 1,
      subscriptionCalls: 1,
      localCalls: 1,
      unknownProvenance: 0,
      inputTokens: 9 * M,
    },
    month: { apiUsd: 5, localCalls: 0 },
    today: { apiUsd: 4, subscriptionCalls: 0 },
    providers: [{ id: "openai", apiUsd: 6 }, { id: "codex" }, { id: "groq", ...groq }, { id: "ollama" }],
    projects: [{ id: project.id, label: project.name, apiUsd: 3, subscriptionCalls: 1 }],
  });
});

test("a budget pauses new paid work alone, when it is spent or may be", async () => {
  setClock("2026-02-28T12:00:00Z");
  const { call, end, spend } = await withSpend();
  const refusal = (engineId = API) => {
    try {
      spend.assertCanStart(engineId);
    } catch (error) {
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

  vi.setSystemTime("2026-03-01T00:00:00Z");
  call(API);
  expect(refusal()).toBeNull();
  call(API);
  expect(refusal()).toBe(reached("monthly", "2.00"));
  const free = ["codex:gpt-9", "api:custom-openai/a", "api:custom/a", ""];
  expect(free.map((engineId) => refusal(engineId))).toEqual(free.map(() => null));
  expect(refusal("api:elevenlabs/budget-check")).toBe(reached("monthly", "2.00"));
  expect(spend.whyNotStart("codex:gpt-9", { paid: true })).toBe(reached("monthly", "2.00"));

  spend.setBudgets({ dailyUsd: 2.5, monthlyUsd: null });
  const working = call(API, { status: "started", ended: false, inputTokens: 0 });
  expect(refusal()).toBeNull();
  end(working);
  call(API, { status: "failed", inputTokens: 0 });
  call("api:custom/a");
  expect(refusal()).toBeNull();
  call("api:groq/odd");
  expect(refusal()).toBe(unknown("daily"));
  expect(() => spend.setBudgets({ dailyUsd: -1, monthlyUsd: null })).toThrow();
});

test("what runs would have cost counts what a subscription covers, and says what is not known", async () => {
  const { call, spend, usage } = await withSpend();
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
  [API, "failed", true, 0],
  [API, "incomplete", true, 1],
  [API, "started", true, 1],
  [API, "started", false, 0],
  ["codex:gpt-9", "incomplete", true, 0],
])(
  "a call of %s that is %s leaves open what it cost, if its run has ended: %s",
  async (engineId, status, ended, unknown) => {
    const { call, spend } = await withSpend();
    const id = call(engineId, { status, ended, inputTokens: 0 });
    expect(spend.effectiveForRuns([id]).get(id)?.unknownCosts).toBe(unknown);
  },
);
