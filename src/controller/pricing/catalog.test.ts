/*
 * Puts PriceCatalog through its refreshes with stub downloads and a temporary database. Each test
 * hands refreshIfStale a function in place of the real download, awaits it, and then reads models
 * or prices back. Two catalogs over one Settings object stand for a restart, since the stored
 * catalog is all that they share.
 */
import { expect, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { CATALOG_DAY, MODEL_CATALOG, setClock } from "#test/model-catalog.ts";
import { Settings } from "../storage/settings.ts";
import { PRICE_REFRESH_MS, PriceCatalog } from "./catalog.ts";

const never = { signal: new AbortController().signal };

test("the catalog is got when it is old, survives a restart, and stays when a new one cannot be had", async () => {
  setClock(CATALOG_DAY);
  const settings = new Settings(await temporaryDatabase());
  const log = vi.fn();
  const download = vi.fn(async (): Promise<unknown> => MODEL_CATALOG);
  const prices = new PriceCatalog({ settings, log });
  expect([prices.apiModels(["openai"]), prices.rates({ engineId: "api:openai/gpt-9", model: "" })]).toEqual([[], null]);

  // Both calls start before either is done, so the second gets the promise of the first.
  await Promise.all([prices.refreshIfStale(download, never), prices.refreshIfStale(download, never)]);
  const next = new PriceCatalog({ settings, log });
  await next.refreshIfStale(download, never);
  expect(download).toHaveBeenCalledTimes(1);

  // An hour is past the 55 minutes for which a catalog counts as fresh.
  vi.setSystemTime(Date.now() + PRICE_REFRESH_MS);
  for (const answer of [() => Promise.reject(new Error("Offline.")), async () => ({}), async () => "<html>"])
    await next.refreshIfStale(answer, never);
  expect(log.mock.calls.map(([message]) => message)).toEqual(Array(3).fill("Could not refresh the model catalog."));
  expect(next.apiModel("openai", "gpt-old")?.label).toBe("GPT Old");
  // The failures left the stored time as it was, so this call downloads at once instead of an hour
  // later.
  await next.refreshIfStale(download, never);
  expect(download).toHaveBeenCalledTimes(2);
});

test("a download that the close cuts off writes nothing and is no fault", async () => {
  const settings = new Settings(await temporaryDatabase());
  const log = vi.fn();
  const closed = new AbortController();
  const prices = new PriceCatalog({ settings, log });
  const refresh = prices.refreshIfStale(async () => MODEL_CATALOG, closed);
  // The abort comes before the download has answered. Its answer still arrives whole, and is
  // dropped.
  closed.abort();
  await refresh;
  await prices.refreshIfStale((signal) => Promise.reject(signal.reason), closed);
  expect([prices.named(), log.mock.calls]).toEqual([[], []]);
});

test.each([
  ["api:openai/gpt-9", "gpt-9", { input: 1, output: 10 }],
  ["codex:gpt-9", "gpt-9", { input: 1, output: 10 }],
  ["claude-code:opus", "opus", { input: 5, output: 25, cachedInput: 0.5 }],
  ["claude-code:opus", "claude-opus-4-1", { input: 15, output: 75 }],
  ["api:custom-openai/qwen3:8b", "qwen3:8b", undefined],
  ["api:openai/bare", "bare", undefined],
])("%s as %s has the price %j", async (value, runsModel, price) => {
  const prices = new PriceCatalog({ settings: new Settings(await temporaryDatabase()) });
  await prices.refreshIfStale(async () => MODEL_CATALOG, never);
  // The model that ran goes before the one in the engine id: "claude-code:opus" costs 5 for
  // "opus", but 15 when "claude-opus-4-1" ran.
  expect(prices.price({ value, modelId: "", runsModel })).toEqual(price);
});

test("a service that the catalog does not list sells at most for what its model costs elsewhere", async () => {
  const prices = new PriceCatalog({ settings: new Settings(await temporaryDatabase()) });
  const dear = { models: { "gpt-9": { id: "gpt-9", cost: { input: 3 } } } };
  await prices.refreshIfStale(async () => ({ ...MODEL_CATALOG, groq: dear }), never);
  const input = (engineId: string) => prices.rates({ engineId, model: "" })?.input;
  // For gpt-9 openai asks 1 and groq 3, so the dearer price holds for the unlisted service.
  expect([input("api:custom/gpt-9"), input("api:custom/unheard")]).toEqual([3, undefined]);
});

test("a device that was never online has models, and gets the present ones as soon as it can", async () => {
  setClock(CATALOG_DAY);
  const settings = new Settings(await temporaryDatabase());
  const prices = new PriceCatalog({ settings });
  await prices.refreshIfStale(() => Promise.reject(new Error("Offline.")), never);
  expect(prices.apiModel("anthropic", "claude-opus-4-1-20250805")?.metadata.cost.input).toBe(15);
  // The shipped catalog bears the time 0, so it is stale without any move of the clock.
  await prices.refreshIfStale(async () => MODEL_CATALOG, never);
  expect(prices.apiModel("anthropic", "claude-opus-4-1-20250805")).toBeNull();
});
