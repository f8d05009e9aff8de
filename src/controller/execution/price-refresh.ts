import type { Controller } from "../facade/controller.ts";
import type { FetchCatalog } from "../pricing/catalog.ts";
import { PRICE_REFRESH_MS } from "../pricing/catalog.ts";

/** Gets the model catalog now when the stored one is old, and looks again every hour until the controller closes. */
export function keepPricesFresh(
  controller: Pick<Controller, "prices" | "registerCloser">,
  fetchCatalog: FetchCatalog,
): void {
  const closed = new AbortController();
  const refresh = () => void controller.prices.refreshIfStale(fetchCatalog, { signal: closed.signal });
  const timer = setInterval(refresh, PRICE_REFRESH_MS);
  timer.unref();
  controller.registerCloser("price-catalog", () => {
    clearInterval(timer);
    closed.abort();
  });
  refresh();
}
