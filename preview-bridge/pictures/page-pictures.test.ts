/*
 * Takes pictures of pages in Chromium and checks them by their size and the colour of two pixels,
 * without stored pictures to compare with. Several tests share a page that is blue for its first
 * 1,000 pixels and red below, so the colours tell which part was taken. Screenshots and selections
 * are commands with an answer; single frames are asked for by message, and their results are read
 * from what the page has told.
 */
import { expect } from "vitest";
import type { PageRect } from "#shared/preview-element.ts";
import { testWith } from "#test/machine.ts";
import type { PreviewedPage } from "#test/preview-host.ts";
import { previewedPages } from "#test/previewed-page.ts";

const test = testWith("Chromium");
const pages = previewedPages();

/** Blue above, red from 1,000 pixels on. */
const TALL = `<style>body { margin: 0 } div { height: 1000px }</style>
  <div style="background:rgb(0 0 255)"></div><div style="background:rgb(255 0 0)"></div>`;

/** The size of a picture, and its colour in the upper left and the lower right. */
async function look({ window }: PreviewedPage, dataUrl: string) {
  // Runs in the window and not in the previewed frame, so a page that breaks decoding for itself
  // does not break this check.
  return await window.evaluate(async (src) => {
    const picture = new Image();
    picture.src = src;
    await picture.decode();
    const { naturalWidth: width, naturalHeight: height } = picture;
    const canvas = new OffscreenCanvas(width, height).getContext("2d")!;
    canvas.drawImage(picture, 0, 0);
    const colorAt = (x: number, y: number) => {
      const [red = 0, green = 0, blue = 0] = canvas.getImageData(x, y, 1, 1).data;
      // White has to be asked for before red, since its red is above 200 as well. Whatever is
      // neither counts as dark.
      return red > 200 && green > 200 ? "white" : red > 200 ? "red" : blue > 200 ? "blue" : "dark";
    };
    // A few pixels in from the corners, away from the very edge.
    return { width, height, colors: [colorAt(2, 2), colorAt(width - 3, height - 3)] };
  }, dataUrl);
}

async function take(page: PreviewedPage, command: string, args: Record<string, unknown>) {
  // PNG keeps the colours exact. A format in args comes later and wins.
  const { success, data } = await page.run(command, { format: "png", ...args });
  if (!success) throw new Error(String(data));
  return await look(page, `data:image/png;base64,${(data as { image: string }).image}`);
}

test("takes a picture also where the browser decodes none, as in a page that it does not show", async () => {
  const page = await pages.open(
    `<script>HTMLImageElement.prototype.decode = () => new Promise(() => {})</script>${TALL}`,
  );
  expect(await take(page, "browser_screenshot", { agent: true })).toMatchObject({ colors: ["blue", "blue"] });
  // Image has to be the browser's own again afterwards; a replacement written in script would show
  // its source here.
  expect(await page.frame.evaluate("/native code/.test(Image)")).toBe(true);
});

// Without a doctype the page is in quirks mode, where the body is the scrolling element instead of
// the root.
test.each(["", "<!doctype html>"])("takes what shows, and the whole page (%s)", async (doctype) => {
  const page = await pages.open(doctype + TALL, { deviceScaleFactor: 2 });
  await page.frame.evaluate("scrollTo(0, 700)");
  const width = (await page.frame.evaluate("document.scrollingElement.clientWidth")) as number;
  // Scrolled by 700, the window shows 700 to 1,300, so the border at 1,000 lies inside: blue at
  // the top, red at the bottom.
  const shown = { width, height: 600, colors: ["blue", "red"] };
  // An agent's picture has one pixel for each CSS pixel, though the device has two. The next one,
  // without agent, is twice as wide and high.
  expect(await take(page, "browser_screenshot", { agent: true })).toEqual(shown);
  expect(await take(page, "browser_screenshot", {})).toEqual({ ...shown, width: 2 * width, height: 1200 });
  expect(await take(page, "browser_screenshot", { agent: true, fullPage: true })).toMatchObject({
    width,
    height: 2000,
  });
  // Counted from the viewport: 310 is 1,010 in the page, just below the border, hence red. At two
  // pixels each, 50 by 40 becomes 100 by 80.
  const rect = { x: 10, y: 310, w: 50, h: 40 };
  expect(await take(page, "browser_screenshot_area", { rect })).toEqual({
    width: 100,
    height: 80,
    colors: ["red", "red"],
  });
});

test("takes a page that fills the window with its own scroll at its whole height, and at most 1,280 pixels wide", async () => {
  const page = await pages.open(
    `<!doctype html><style>html, body, main { height: 100%; margin: 0; overflow: auto }</style>
    <main><div style="width:2560px;height:3000px;background:rgb(255 0 0)"></div></main>`,
  );
  // The content of 2,560 by 3,000 is halved to fit the width, which makes it 1,500 high.
  expect(await take(page, "browser_screenshot", { fullPage: true })).toMatchObject({ width: 1280, height: 1500 });
  // The scrolling element must not stay stretched to its content after the picture.
  expect(await page.frame.evaluate("document.querySelector('main').clientHeight")).toBeLessThanOrEqual(600);
});

test("leaves the page where it was scrolled to", async () => {
  const page = await pages.open(`<!doctype html><main style="height:3000px"></main>`);
  await page.frame.evaluate("scrollTo(0, 700)");
  await take(page, "browser_screenshot", { fullPage: true });
  expect(await page.frame.evaluate("scrollY")).toBe(700);
});

test("shows a dark page as dark", async () => {
  const page = await pages.open(`<!doctype html><html style="background:#111;color:#fff"><p>Night</p>`);
  // #111 is 17 in each channel, far below the 200 that would count as a colour.
  expect(await take(page, "browser_screenshot", { format: "jpeg" })).toMatchObject({ colors: ["dark", "dark"] });
});

test("sends one frame at a time, each as the page is then, and says nothing in its console", async () => {
  const page = await pages.open(`<!doctype html>${TALL}`);
  // The second request comes while the first frame is still being taken, and it gets no answer.
  for (const frameId of [1, 2]) await page.send({ type: "tarn:capture-frame", frameId });
  await expect.poll(() => page.told("tarn:frame-result")).toHaveLength(1);
  await page.frame.evaluate("scrollTo(0, 1000)");
  for (const frameId of [3, 4, 5]) {
    await page.send({ type: "tarn:capture-frame", frameId });
    // One less than the id, because frame 2 has no result: after frame 3 there are two.
    await expect.poll(() => page.told("tarn:frame-result")).toHaveLength(frameId - 1);
  }
  const frames = await page.told("tarn:frame-result");
  expect(frames.map(({ frameId }) => frameId)).toEqual([1, 3, 4, 5]);
  expect(await look(page, frames[0]!.dataUrl!)).toMatchObject({ height: 600, colors: ["blue", "blue"] });
  // The second result is frame 3, taken after the scroll to 1,000, where only red shows.
  expect(await look(page, frames[1]!.dataUrl!)).toMatchObject({ height: 600, colors: ["red", "red"] });
  expect(await page.told("tarn:console")).toEqual([]);
});

test("tries again after the library for pictures could not be loaded", async () => {
  const page = await pages.open(`<!doctype html>${TALL}`);
  // Only the first request fails. The second screenshot succeeds only if the library is asked for
  // again and the failure is not remembered.
  await page.window.route("**/snapdom.js", (route) => route.abort(), { times: 1 });
  expect(await page.run("browser_screenshot")).toMatchObject({
    data: "Screenshot failed: The library for pictures could not be loaded.",
  });
  expect(await page.run("browser_screenshot")).toMatchObject({ success: true });
});

async function select(page: PreviewedPage, act: () => Promise<void>) {
  // Not awaited yet: the command answers only after the person has selected or cancelled, which
  // act does below.
  const answer = page.run("browser_screenshot_area", { selectOnly: true });
  await page.frame.locator("#__tarnAreaSelect").waitFor();
  await act();
  const { data } = await answer;
  // The layer for selecting has to be gone after every outcome, also after a refusal or Escape.
  expect(await page.frame.locator("#__tarnAreaSelect").count()).toBe(0);
  return data as string | { rect: PageRect };
}

test("lets the person select an area", async () => {
  const page = await pages.open(`<!doctype html>${TALL}<dialog id="sure">Sure?</dialog>`);
  // The mouse is moved in the window's coordinates, so the place of the frame has to be added.
  const { x, y } = (await page.window.locator("iframe").boundingBox())!;
  const drag = (width: number, height: number) => async () => {
    const { mouse } = page.window;
    await mouse.move(x + 120, y + 130);
    await mouse.down();
    // Drags up and to the left, so a size taken as end minus start would be negative.
    await mouse.move(x + 120 - width, y + 130 - height, { steps: 2 });
    await mouse.up();
  };
  expect(await select(page, drag(40, 30))).toMatchObject({ rect: { w: 40, h: 30 } });
  // A modal dialog lies in the top layer and makes the rest of the page inert; selecting has to
  // work above it too.
  await page.frame.evaluate("sure.showModal()");
  expect(await select(page, drag(30, 40))).toMatchObject({ rect: { w: 30, h: 40 } });
  // Being 100 high does not make up for a width of 3.
  expect(await select(page, drag(3, 100))).toBe("Area screenshot failed: Selection too small");
  expect(await select(page, () => page.window.keyboard.press("Escape"))).toBe("Area screenshot failed: Cancelled");
});
