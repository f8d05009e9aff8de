/*
 * Drives the element picker in a Chromium page with mouse and keyboard and checks the messages
 * that come out of it. Before each test a fresh page is opened and a recorder of press and key
 * events is put into it. Tests that pick switch the picker on by command, act as a person would,
 * and compare what was told with what the recorder saw. An empty recorder means that the press or
 * key was kept from the page.
 */
import { beforeEach, describe, expect } from "vitest";
import { testWith } from "#test/machine.ts";
import type { PreviewedPage } from "#test/preview-host.ts";
import { previewedPages } from "#test/previewed-page.ts";

const test = testWith("Chromium");
const pages = previewedPages();

/**
 * #glass comes last and covers the window without painting anything, so a plain hit test would
 * land on it. The others have fixed places, which lets the tests work with numbers: #b spans 120
 * to 200 and 20 to 60, so its middle is 160, 40.
 */
const HTML = `<!doctype html><style>body { margin: 0 } body > * { position: absolute; margin: 0; width: 80px; height: 40px }</style>
  <p id="a" style="left:20px;top:20px">A</p>
  <p id="b" style="left:120px;top:20px">B</p>
  <div id="box" style="left:20px;top:100px;background:red"><button id="off" disabled style="pointer-events:none">Off</button></div>
  <svg id="icon" style="left:120px;top:100px"><path d="M0 0H80V40H0Z"/></svg>
  <input id="field" style="left:220px;top:100px">
  <section id="glass" style="inset:0;width:100%;height:100%"></section>`;

let page: PreviewedPage;

beforeEach(async () => {
  page = await pages.open(HTML);
  // Whatever of a press reaches the page is noted.
  await page.frame.evaluate(`
    window.seen = [];
    for (const type of ["pointerdown", "mousedown", "mouseup", "click", "contextmenu", "keydown"]) {
      addEventListener(type, ({ type }) => seen.push(type));
    }`);
});

const pick = () => page.run("browser_set_picker", { active: true });

/** The middle of an element, in the window. */
async function placeOf(id: string) {
  const { x, y, width, height } = (await page.frame.locator(id).boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

async function click(id: string, options?: { button?: "right" }) {
  const { x, y } = await placeOf(id);
  await page.window.mouse.click(x, y, options);
}

async function picked() {
  // The message arrives some time after the click, hence the polling.
  await expect.poll(() => page.told("tarn:element-picked")).toHaveLength(1);
  const { element, elements, region } = (await page.told("tarn:element-picked"))[0]!;
  // An element without an id goes by its tag, as the body does in the area test.
  return { element: element.id || element.tag, elements: elements?.map(({ id }) => id), region };
}

describe("picks what a person sees", () => {
  test.each([
    ["under a layer without anything on it", "#a", "a"],
    ["where the pointer passes through", "#off", "off"],
    ["as a whole icon", "#icon path", "icon"],
  ])("%s", async (_what, clicked, element) => {
    await pick();
    await click(clicked);
    expect(await picked()).toEqual({ element, elements: undefined, region: undefined });
    expect(await page.told("tarn:picker-state")).toMatchObject([{ active: true }, { active: false }]);
    expect(await page.frame.evaluate("seen")).toEqual([]);
  });
});

test("collects several with Shift, each press once", async () => {
  await pick();
  await page.window.keyboard.down("Shift");
  for (const id of ["#a", "#b", "#icon", "#icon"]) await click(id);
  await page.window.keyboard.up("Shift");
  const counts = async () => (await page.told("tarn:picker-selection")).map(({ count }) => count);
  // The fourth click hits #icon again and takes it out, so the count falls from 3 to 2. A release
  // counted twice would show up here as extra entries.
  await expect.poll(counts).toEqual([1, 2, 3, 2]);
  // The second box has the suffix 1 but carries the number 2.
  expect(await page.frame.locator("#__tarnHighlightOverlay-1").textContent()).toBe("2");
  // A click without Shift adds its element to the collection and finishes.
  await click("#box");
  expect(await picked()).toMatchObject({ element: "a", elements: ["a", "b", "box"] });
});

test("picks an area with what lies in it", async () => {
  await pick();
  const { x, y } = (await page.frame.locator("#a").boundingBox())!;
  // The drag runs from 15, 15 to 210, 70 in the page. That covers #a and #b wholly and ends above
  // the row at 100.
  await page.window.mouse.move(x - 5, y - 5);
  await page.window.mouse.down();
  await page.window.mouse.move(x + 190, y + 50, { steps: 3 });
  await page.window.mouse.up();
  expect(await picked()).toEqual({ element: "body", elements: ["a", "b"], region: { x: 15, y: 15, w: 195, h: 55 } });
});

test("goes by keys from the pointer outward and back, and keeps them from the page", async () => {
  await pick();
  const { x, y } = await placeOf("#off");
  await page.window.mouse.move(x, y);
  // The label is drawn in an animation frame after the move, so the keys have to wait for it.
  await expect.poll(() => page.frame.locator("#__tarnPickerLabel").textContent()).toMatch(/^button#off {2}\d+ × \d+$/);
  const press = async (key: string) => (await page.run("browser_picker_key", { key })).data;
  // The way goes from the button to #box and to the body. The third ArrowUp has nowhere left to go
  // and adds nothing to the way back, so ArrowDown returns to #box.
  expect([await press("ArrowUp"), await press("ArrowUp"), await press("ArrowUp"), await press("ArrowDown")]).toEqual(
    Array(4).fill({ handled: true }),
  );
  expect(await page.frame.locator("#__tarnPickerLabel").textContent()).toContain("div#box");
  await page.frame.evaluate("window.focus()");
  await press("Enter");
  expect(await picked()).toMatchObject({ element: "box" });
  // The picker has ended with the first Enter, so the key means nothing to it any more.
  expect(await press("Enter")).toEqual({ handled: false });
});

test("leaves with Escape, which the page never sees", async () => {
  await click("#field");
  await pick();
  // The click before the picker was switched on has been noted, so the list starts anew.
  await page.frame.evaluate("seen.length = 0");
  await page.window.keyboard.press("Escape");
  await expect.poll(() => page.told("tarn:picker-cancelled")).toHaveLength(1);
  expect(await page.frame.evaluate("seen")).toEqual([]);
});

test("asks for the window's menu, but not where the page or the browser has one", async () => {
  await page.frame.evaluate(`document.querySelector("#glass").remove()`);
  // The field comes first: a message sent for it would stand before the one for #b and break the
  // comparison.
  await click("#field", { button: "right" });
  await click("#b", { button: "right" });
  await expect.poll(() => page.told("tarn:context-menu")).toMatchObject([{ element: { id: "b" }, x: 160, y: 40 }]);
});

test("lets an agent go on in the page without taking its clicks for the person's", async () => {
  await page.frame.evaluate(`document.querySelector("#glass").remove()`);
  await pick();
  expect(await page.run("browser_agent_step", { step: { kind: "click", selector: "#b" } })).toMatchObject({
    success: true,
  });
  // The picker listens only to trusted events, so the agent's click passes it and reaches the
  // page.
  expect(await page.frame.evaluate("seen")).toContain("click");
  await click("#a");
  expect(await picked()).toMatchObject({ element: "a" });
});
