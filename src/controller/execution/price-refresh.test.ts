import { expect, onTestFinished, test, vi } from "vitest";
import { MODEL_CATALOG } from "#test/model-catalog.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { PRICE_REFRESH_MS } from "../pricing/catalog.ts";
import { keepPricesFresh } from "./price-refresh.ts";

test("the catalog is got at the start and every hour, until the close cuts a download off", async () => {
  const log = vi.fn();
  const controller = await temporaryController({ log });
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const download = vi.fn(async (_signal: AbortSignal): Promise<unknown> => MODEL_CATALOG);
  keepPricesFresh(controller, download);
  await vi.waitFor(() => expect(controller.prices.named()).not.toEqual([]));

  const cutOff = vi.fn();
  download.mockImplementation(
    (signal) => new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(cutOff()))),
  );
  vi.advanceTimersByTime(PRICE_REFRESH_MS);
  await vi.waitFor(() => expect(download).toHaveBeenCalledTimes(2));
  expect(await controller.close()).toEqual({ failures: [] });
  expect([cutOff.mock.calls.length, vi.getTimerCount(), log.mock.calls]).toEqual([1, 0, []]);
});
