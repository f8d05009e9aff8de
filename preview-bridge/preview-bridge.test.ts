import { expect, test } from "vitest";
import { previewedPages } from "#test/previewed-page.ts";

const pages = previewedPages();

test("reports where the page goes", async () => {
  const page = await pages.open("<title>Shop</title>");
  await page.frame.evaluate("history.pushState(null, '', '/cart')");
  await expect
    .poll(() => page.told("tarn:navigation"))
    .toMatchObject([
      { navigationType: "load", title: "Shop" },
      { navigationType: "push", url: new URL("/cart", page.frame.url()).href },
    ]);
});
