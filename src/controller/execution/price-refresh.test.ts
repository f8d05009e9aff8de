/*
 * Runs `keepPricesFresh` on a temporary controller with a fake clock and a mocked download. One
 * test follows the refresh from its first look to the close of the controller. The other sets
 * usage, the first list and a dearer one in order, to see by which list old work is priced.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import { MODEL_CATALOG } from "#test/model-catalog.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { PRICE_REFRESH_MS } from "../pricing/catalog.ts";
import { keepPricesFresh } from "./price-refresh.ts";

test("the catalog is got at the start and every hour, until the close cuts a download off", async () => {
  const log = vi.fn();
  const controller = await temporaryController({ log });
  // In place before `keepPricesFresh` sets its interval, else moving the clock would not reach it.
  // `setTimeout` stays real.
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const download = vi.fn(async (_signal: AbortSignal): Promise<unknown> => MODEL_CATALOG);
  keepPricesFresh(controller, download);
  await vi.waitFor(() => expect(controller.prices.named()).not.toEqual([]));

  const cutOff = vi.fn();
  // From here a download settles only by an abort, so a call of `cutOff` shows that the close
  // reached its signal.
  download.mockImplementation(
    (signal) => new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(cutOff()))),
  );
  vi.advanceTimersByTime(PRICE_REFRESH_MS);
  await vi.waitFor(() => expect(download).toHaveBeenCalledTimes(2));
  expect(await controller.close()).toEqual({ failures: [] });
  // One download cut off, no interval left, and nothing logged: a download that ends by the close
  // is not told as a failure.
  expect([cutOff.mock.calls.length, vi.getTimerCount(), log.mock.calls]).toEqual([1, 0, []]);
});

test("work from before prices were kept has those of the list at hand, also when that is still fresh", async () => {
  const controller = await temporaryController();
  const { prices, spend, usage } = controller;
  const never = { signal: new AbortController().signal };
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  // Makes the stored list fresh before the refresh begins, which is why the first look downloads
  // nothing.
  await prices.refreshIfStale(async () => MODEL_CATALOG, never);
  const { id: projectId } = await controller.grantFolder(await temporaryFolder());
  const use = async (model: string) => {
    const intent = { prompt: "Go", engineId: `api:openai/${model}`, model };
    const { firstRun } = await controller.startThread({
      threadId: randomUUID(),
      projectId,
      place: "directory",
      intent,
    });
    const payload = { callId: model, tokens: { inputTokens: 1_000_000 } };
    usage.record(firstRun.id, { kind: "modelCall", payload });
    return firstRun.id;
  };
  await use("gpt-9");

  const dear = { openai: { models: { "gpt-9": { id: "gpt-9", cost: { input: 10 } } } } };
  const download = vi.fn(async () => dear);
  keepPricesFresh(controller, download);
  // Waits for the look that has begun.
  await prices.refreshIfStale(download, never);
  expect(download).not.toHaveBeenCalled();
  spend.effectiveForRuns([await use("gpt-9-lite")]);
  vi.advanceTimersByTime(PRICE_REFRESH_MS);
  await vi.waitFor(() => expect(prices.rates({ engineId: "api:openai/gpt-9", model: "" })).toEqual({ input: 10 }));
  // Both runs keep the amount of the first list, though the rate of gpt-9 has become 10 by now.
  expect((await spend.overview()).totals.apiUsd).toBe(2);
});
