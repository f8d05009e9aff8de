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
  // What was used before prices were kept gets those of the list at hand. New work is the first to be priced else, and
  // then nobody could tell that the past is not.
  const before = async () => {
    if (prices.isFirst) await spend.overview();
  };
  const refresh = () => void prices.refreshIfStale(fetchCatalog, { signal: closed.signal, before });
  const timer = setInterval(refresh, PRICE_REFRESH_MS);
  timer.unref();
  controller.registerCloser("price-catalog", () => {
    clearInterval(timer);
    closed.abort();
  });
  refresh();
}
