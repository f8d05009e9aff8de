/*
 * Finds the longest piece of work on a page's main thread while the pointer crosses 20,000
 * elements with the picker on. The floor is not measured but fixed at 50 ms, so with a limit of 1
 * a single task of 60 ms gives 1.2 and fails. Tracing begins only once the picker's label is
 * there, which keeps building the page out of the result.
 */
import { findChromium } from "../src/platform/loopback/find-chromium.ts";
import { PreviewHost } from "../test/support/preview-host.ts";
import type { Benchmark } from "./benchmark.ts";
import { longestTaskIn, TASKS } from "./longest-task.ts";

const ELEMENTS = 20_000;
const LONGEST_FRAME_MS = 50;
const MOVES = 300;
const [WIDTH, HEIGHT] = [800, 600];

/** Five elements, of which most pages have many: a row with a picture, words and something to press. */
const ROW = `<li class="order"><svg width="16" height="16"><circle r="8"/></svg><span>A hat of size 58</span><button>Buy</button></li>`;
/**
 * A row holds five elements (li, svg, circle, span, button), so 20,000 elements take 4,000 rows.
 */
const PAGE = `<!doctype html><style>.order { display: flex; gap: 8px } .order:hover { background: #eee }</style>
  <ul>${ROW.repeat(ELEMENTS / 5)}</ul>`;

export const pointing: Benchmark = {
  name: `the longest frame of a page of ${ELEMENTS.toLocaleString("en")} elements while the person points at them, against ${LONGEST_FRAME_MS} ms`,
  limit: 1,
  lacks: () => (findChromium() ? null : "Chromium"),
  async run() {
    await using host = await PreviewHost.start();
    const page = await host.open(PAGE);
    const { mouse } = page.window;
    await page.run("browser_set_picker", { active: true });
    await mouse.move(WIDTH / 2, HEIGHT / 2);
    await page.frame.locator("#__tarnPickerLabel").waitFor();

    const browser = page.window.context().browser()!;
    await browser.startTracing(undefined, { categories: TASKS });
    for (let move = 0; move < MOVES; move++) {
      // The remainders keep the pointer within the window: move 22 would be at x 814 and lands at
      // 14, with y at 242.
      await mouse.move((move * 37) % WIDTH, (move * 11) % HEIGHT);
      // Each place is drawn before the pointer goes on.
      await page.frame.evaluate("new Promise(requestAnimationFrame)");
    }
    const { traceEvents } = JSON.parse((await browser.stopTracing()).toString());
    return { measured: longestTaskIn(traceEvents), floor: LONGEST_FRAME_MS };
  },
};
