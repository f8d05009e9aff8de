/*
 * Times the same change of view in two pages of one preview host, of which one is watched by the
 * window and the other is not. The script takes its own time within the page, so the way to the
 * browser and back is not counted. It ends in a timeout set from an animation frame, by which the
 * new rows have been drawn.
 */
import { findChromium } from "../src/platform/loopback/find-chromium.ts";
import { PreviewHost } from "../test/support/preview-host.ts";
import { type Benchmark, byTurns } from "./benchmark.ts";

const ROUNDS = 100;

/** What a busy app does when the person opens another view of it, until that is on the screen; in milliseconds. */
const SHOW_VIEW = `(async () => {
  const start = performance.now();
  history.pushState(null, "", "/orders");
  const orders = await Promise.all(Array.from({ length: 10 }, async () => (await fetch("/orders.json")).json()));
  document.body.replaceChildren(...orders.flat().map(({ id, name }) => {
    const row = document.createElement("p");
    row.className = "order";
    row.append(Object.assign(document.createElement("b"), { textContent: id }), name);
    return row;
  }));
  for (const list of orders) console.debug("orders", list);
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  return performance.now() - start;
})()`;

export const previewedPage: Benchmark = {
  name: "a view of an app that the window watches, against the same view unwatched",
  limit: 1.1,
  lacks: () => (findChromium() ? null : "Chromium"),
  async run() {
    await using host = await PreviewHost.start();
    // The view fetches this list ten times, so 300 orders become 3,000 rows.
    const orders = JSON.stringify(Array.from({ length: 300 }, (_, id) => ({ id, name: `Order number ${id}` })));
    const options = { answer: (_request: unknown, response: { end(text: string): void }) => response.end(orders) };
    const watched = await host.open("<p>", options);
    // The two nulls are all that sets this page apart from the watched one; the answers are the
    // same.
    const bare = await host.open("<p>", { ...options, init: null, parentOrigin: null });
    // Both pages stay open for all rounds. Each view replaces the body's children, so rows don't
    // pile up.
    return await byTurns(ROUNDS, {
      measured: () => watched.frame.evaluate<number>(SHOW_VIEW),
      floor: () => bare.frame.evaluate<number>(SHOW_VIEW),
    });
  },
};
