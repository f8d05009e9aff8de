/*
 * Runs the two page scripts in a real Chromium, because only a browser tells a person's click from
 * one made by a script. Needs a Chromium on the machine.
 */
import { chromium } from "playwright-core";
import { expect } from "vitest";
import { testWith } from "#test/machine.ts";
import { findChromium } from "../loopback/find-chromium.ts";
import { NOTE_PRESSES, TAKE_PRESS } from "./page-presses.ts";

const test = testWith("Chromium");

test("a press is told once, also after a window was opened with it, and no script can pretend one", async () => {
  await using browser = await chromium.launch({ executablePath: findChromium()!, args: ["--no-sandbox"] });
  const page = await browser.newPage();
  await page.addInitScript(NOTE_PRESSES);
  const link = '<a href="about:blank" target="_blank">Open</a>';
  // The page clicks its own link while loading. Without user activation the press is not noted, so
  // the first question gets false.
  await page.goto(`data:text/html,${link}<script>document.querySelector("a").click()</script>`);
  expect(await page.evaluate(TAKE_PRESS)).toBe(false);

  await Promise.all([page.waitForEvent("popup"), page.click("a")]);
  expect(await page.evaluate(TAKE_PRESS)).toBe(true);
  // Taking the press deleted its time, and a comparison with a missing time is false.
  expect(await page.evaluate(TAKE_PRESS)).toBe(false);
});
