/*
 * Checks, in a real browser, which part of the window may be captured as a picture of the frame.
 * Starting a watch gives that area, or null if something alters or covers the frame. Ending it
 * gives the area again only if nothing changed in between. Both tests drive the `watch` object of
 * a fixture page with a pane and a toast.
 */
import { expect, test } from "vitest";
import type { PageArea } from "#ipc/preview-capture.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

const area = (x: number, y: number, width: number, height: number): PageArea => ({ x, y, width, height });
/**
 * Where the frame lies in the fixture: it reaches from 100, 50 to 500, 350, and the cases below
 * are set against these edges.
 */
const WHOLE = area(100, 50, 400, 300);

describeWith("Chromium", "a picture of the window shows the frame alone", () => {
  const built = builtPage("product/workspace/preview/host/fixtures/frame-watch.html");

  test("where nothing alters or covers it", async () => {
    const page = await built.open();
    // Both elements get their style anew on each call, an empty one if the case names none, so no
    // case inherits from the one before. Without a `rect` the script holds the word `undefined`,
    // which asks for the whole frame.
    const look = (styles: Record<string, string>, rect?: { x: number; y: number; w: number; h: number }) =>
      page.evaluate(
        `(() => {
          for (const [id, style] of Object.entries(${JSON.stringify({ pane: "", toast: "", ...styles })})) {
            document.getElementById(id).style.cssText = style;
          }
          return watch.begin({ frameKey: "key", rect: ${JSON.stringify(rect)} });
        })()`,
      );
    // Round corners of 12px take 12 off each side, which leaves 376 by 276. A toast at 499, 349
    // covers the last pixel of the frame and spoils the picture, while one at 500 only touches its
    // edge. One that ignores the pointer is still visible, so it has to be noticed too.
    const cases: [string, Record<string, string>, PageArea | null][] = [
      ["as it is", {}, WHOLE],
      ["larger", { pane: "transform: scale(2); transform-origin: 0 0" }, area(100, 50, 800, 600)],
      ["in round corners", { pane: "border-radius: 12px; overflow: hidden" }, area(112, 62, 376, 276)],
      ["in corners of a share", { pane: "border-radius: 10%" }, null],
      ["turned", { pane: "rotate: 1deg" }, null],
      ["mirrored", { pane: "transform: scaleX(-1)" }, null],
      ["half transparent", { pane: "opacity: 0.5" }, null],
      ["partly outside", { pane: "left: -10px" }, null],
      ["under a toast", { toast: "display: block; left: 499px; top: 349px" }, null],
      ["beside a toast", { toast: "display: block; left: 500px; top: 100px" }, WHOLE],
      [
        "under what lets the pointer through",
        { toast: "display: block; left: 200px; top: 99px; pointer-events: none" },
        null,
      ],
      ["under what is out of sight", { toast: "display: block; left: 200px; top: 99px; visibility: hidden" }, WHOLE],
      ["over a toast", { toast: "display: block; left: 200px; top: 99px; z-index: -1" }, WHOLE],
    ];
    for (const [name, styles, expected] of cases) expect(await look(styles), name).toEqual(expected);
    // The rect counts from the frame's corner: 100 + 390 is 490 and 50 + 10 is 60. Only 10 of its
    // 50 pixels in width lie before the edge at 500.
    expect(await look({}, { x: 390, y: 10, w: 50, h: 20 })).toEqual(area(490, 60, 10, 20));
    // This one starts right at the edge, so nothing of it is left.
    expect(await look({}, { x: 400, y: 10, w: 50, h: 20 })).toBeNull();
  });

  test("as long as nothing in the window changes", async () => {
    const page = await built.open();
    // All of it runs in one go, so a change must be noticed at the end even though no observer
    // callback has had its turn.
    const watched = (meanwhile: string) =>
      page.evaluate(`(() => {
        watch.begin({ frameKey: "key" });
        ${meanwhile};
        return watch.end({ frameKey: "key" });
      })()`);
    expect(await watched("")).toEqual(WHOLE);
    expect(await watched("document.getElementById('toast').textContent = 'Sent'")).toBeNull();
    expect(await watched("dispatchEvent(new Event('resize'))")).toBeNull();
    // The first end uses up the watch, so a second one with the same key gets null.
    expect(await watched("watch.end({ frameKey: 'key' })")).toBeNull();
  });
});
