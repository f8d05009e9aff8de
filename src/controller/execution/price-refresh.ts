import type { Controller } from "../facade/controller.ts";
import type { FetchCatalog } from "../pricing/catalog.ts";
import { PRICE_REFRESH_MS } from "../pricing/catalog.ts";

/** Gets the model catalog now when the stored one is old, and looks again every hour until the controller closes. */
export function keepPricesFresh(
  controller: Pick<Controller, "prices" | "registerCloser" | "spend">,
  fetchCatalog: FetchCatalog,
): void {
  const closed = new AbortController();
  const { prices, spend } = controller;
  const download: FetchCatalog = async (signal) => {
    // What was used before prices were kept gets those of the list at hand, before a new one takes its place.
    if (prices.isFirst) await spend.overview();
    return fetchCatalog(signal);
  };
  const refresh = () => void prices.refreshIfStale(download, { signal: closed.signal });
  const timer = setInterval(refresh, PRICE_REFRESH_MS);
  timer.unref();
  controller.registerCloser("price-catalog", () => {
    clearInterval(timer);
    closed.abort();
  });
  refresh();
}
