/*
 * Checks the text that the snapshot tool returns for small pages opened in Chromium. Most tests go
 * through open(), which loads the markup and hands back functions that take a snapshot of it, so a
 * second call on the same page sees the refs given by the first. The expected texts are mostly
 * whole outlines, which makes them sensitive to wording, order and ref numbers. The later tests
 * cover the limits on size, and the selectors that a scope may be.
 */
import { expect } from "vitest";
import { testWith } from "#test/machine.ts";
import { previewedPages } from "#test/previewed-page.ts";

const test = testWith("Chromium");
const pages = previewedPages();

async function open(html: string) {
  const page = await pages.open(`<!doctype html>${html}`);
  const snapshot = async (ariaScope?: string) => {
    // The call must succeed even where the scope matches nothing: that failure is told inside the
    // outline text, not by the tool's result.
    const { success, data } = await page.run("browser_agent_snapshot", { ariaScope });
    expect(success).toBe(true);
    return data as { aria: string; components: string[] };
  };
  return { page, outline: async (scope?: string) => (await snapshot(scope)).aria, snapshot };
}

/**
 * The button has only a drawing inside, so no name can come from its text. The label and its field
 * should end up as one line.
 */
const SIGN_IN = `
  <nav><a id="nav-pricing" href="/pricing">Pricing</a></nav>
  <main>
    <h1>Sign in</h1>
    <label for="email">Email</label><input id="email" value="ann">
    <button data-testid="submit" disabled><svg width="9" height="9"></svg></button>
  </main>`;

test("tells what a page holds, and keeps its references while the page changes", async () => {
  const { page, outline } = await open(SIGN_IN);
  // Refs count controls in page order: link 1, textbox 2, button 3. The heading gets none. The
  // nameless button is placed by the heading before it.
  expect(await outline()).toBe(`- navigation
  - link "Pricing" #nav-pricing ref=1
- main
  - heading "Sign in" [level=1]
  - textbox "Email" [value="ann"] #email ref=2
  - button [data-testid="submit"] ref=3 [in "Sign in"] [disabled]`);

  // The new button goes in front of the link and the field with ref 2 goes away, so numbering by
  // position would now give other results.
  await page.frame.evaluate(`document.querySelector("nav").insertAdjacentHTML("afterbegin", "<button>New</button>")`);
  await page.frame.evaluate(`document.querySelector("#email").remove()`);
  // The newcomer takes 4, though it stands first, and the link keeps 1.
  expect(await outline()).toContain(`- button "New" role=button[name="New"] ref=4
  - link "Pricing" #nav-pricing ref=1`);
  // The number of a removed element is not handed on to another one.
  expect(await outline("ref=2")).toContain("unknown ref=2");
});

// Each row holds a title, a page and its entire outline. Every row opens a page of its own, so
// refs start at 1 again. In the component row the shadow tree decides the order: its heading comes
// first, then the button, whose slot draws the words from outside; the bold word becomes a line
// below the button and stays out of its name. In the scrolling row 200 px of content in a 50 px
// box leave 150 hidden, and the box gets a ref although it has no role.
test.each([
  ["a secret field", `<input type="password" value="hunter2">`, `- textbox [value="[redacted]"] ref=1`],
  [
    "a chosen box",
    `<input type="checkbox" aria-label="All" checked>`,
    `- checkbox "All" role=checkbox[name="All"] ref=1 [checked]`,
  ],
  ["a field in its own label", `<label for="a">Name <input id="a"></label>`, `- textbox "Name" #a ref=1`],
  [
    "a label whose field is hidden",
    `<input type="radio" id="a" style="display:none"><label for="a">Red</label>`,
    `- label "Red"`,
  ],
  [
    "a label beside its field",
    `<div><label>City</label><p><input></p></div>`,
    `- label "City"\n- textbox "City" role=textbox[name="City"] ref=1`,
  ],
  [
    "a component, as it is drawn",
    `<buy-now>Buy <b>now</b></buy-now><script>document.querySelector("buy-now").attachShadow({ mode: "open" }).innerHTML = "<h2>12 €</h2><button><slot></slot></button>"</script>`,
    `- heading "12 €" [level=2]\n- button "Buy" role=button[name="Buy"] ref=1\n  - text "now"`,
  ],
  [
    "an icon",
    `<button><span class="pi pi-filter"></span></button>`,
    `- button "icon:filter" role=button[name="icon:filter"] ref=1`,
  ],
  ["a style of icons", `<button><i class="fa-solid fa-filter"></i></button>`, `- button ref=1`],
  ["an id made up by a kit", `<button id="radix-:r1:">Go</button>`, `- button "Go" role=button[name="Go"] ref=1`],
  [
    "a heading without a level",
    `<div role="heading">News</div>`,
    `- heading "News" [level=?] role=heading[name="News"] ref=1`,
  ],
  [
    "a list that scrolls",
    `<div style="height:50px;overflow:auto"><p style="height:200px">One</p></div>`,
    `- text ref=1 [scrollable: vertical — scroll it to reach the rest]\n  - text "One"`,
  ],
  [
    "a form with a field named children",
    `<form><input name="children" title="Children"></form>`,
    `- form\n  - textbox "Children" role=textbox[name="Children"] ref=1`,
  ],
  [
    "the nearest title",
    `<h2>A</h2><button></button><h2>B</h2><button id="b"></button>`,
    `- heading "A" [level=2]\n- button ref=1 [in "A"]\n- heading "B" [level=2]\n- button #b ref=2 [in "B"]`,
  ],
  ["an open dialog alone", `<p>Behind</p><dialog open>Sure?</dialog>`, `- dialog "Sure?"`],
])("tells of %s", async (_what, html, expected) => {
  expect(await (await open(html)).outline()).toBe(expected);
});

// The body is the first of the 4,000 nodes visited and writes no line. That leaves 3,999
// paragraphs, and the closing note makes 4,000 lines.
test("ends the outline of a huge page and says so", async () => {
  const { outline } = await open("<p>x</p>".repeat(4_100));
  const lines = (await outline()).split("\n");
  expect(lines).toHaveLength(4_000);
  expect(lines.at(-1)).toBe("- … (outline truncated; scope with a selector or read the HTML)");
});

test("gives an agent the page's markup as a whole, or says where it ends", async () => {
  // The expected markup has no trace of these 200 style elements: the head comes out empty and the
  // body begins with the table.
  const style = "<style>p { color: red }</style>".repeat(200);
  const html = async (rows: number) => {
    const { page } = await open(`${style}<table>${"<tr><td><b>Hat</b>".repeat(rows)}</table><i>End</i>`);
    return ((await page.run("browser_agent_snapshot", { includeHtml: true })).data as { html: string }).html;
  };
  expect(await html(200)).toMatch(/^<html><head><\/head><body><table>.*<i>End<\/i><\/body><\/html>$/s);
  // A row is written with 18 characters, so 4,000 rows make at least 72,000 and pass the limit of
  // 60,000, while 200 rows make 3,600.
  expect(await html(4_000)).toMatch(/<td><b>Hat<\/b>.*\n… \(cut after 60000 characters/s);
});

/**
 * Holds one element for each way to be found or missed: a name from a tooltip, a name from a
 * label, a button that is not rendered, text inside a script, and a box 200 px wide around 900 px
 * of content.
 */
const SHOP = `
  <div id="card"><h2>Order</h2><button id="save">Save</button></div>
  <button id="tip" data-pr-tooltip='Say "hi"'></button>
  <label for="country">Country</label><select id="country"><option>Norway</select>
  <button id="later" style="display:none">Save later</button>
  <div id="orders" style="width:200px;overflow-x:auto"><p style="width:900px"><button>Export CSV</button></p></div>
  <script type="application/json">"Unseen"</script>`;

// Letter case, outer spaces and quotes make no difference to a match: the tooltip with quotation
// marks around its last word is found without them.
test.each([
  [`text= 'SAVE' `, "#save"],
  [`role=button[name="save"]`, "#save"],
  [`role=button[name="Say hi"]`, "#tip"],
  [`role=combobox[name=country]`, "#country"],
  ["#card > button", "#save"],
])("finds %s", async (selector, handle) => {
  // The scoped outline starts at the element found, which therefore holds ref 1 wherever it stands
  // in the page.
  expect(await (await open(SHOP)).outline(selector)).toContain(` ${handle} ref=1`);
});

// Each selector fails for another reason, and the message has to fit that reason. The heading row
// fails although the card has an h2. The last row asks for a name that no button has and is
// offered the nearest control, the regions that scroll and the supported forms.
test.each([
  ["role=heading", ["no visible element matched: role=heading"]],
  [`role=button[name="save"`, [`invalid role selector: role=button[name="save"`]],
  [`button:has-text("Save")`, ["invalid CSS selector: ", "That is Playwright syntax"]],
  ["text=Unseen", ["no visible element matched"]],
  ["#later", ["1 element(s) DO match this selector but none are rendered"]],
  [
    `role=button[name="Export all"]`,
    [
      `Closest visible controls: role=button[name="Export CSV"]`,
      "scrollable regions (#orders (horizontal))",
      "Supported: ref=12",
    ],
  ],
])("says what helps where %s finds nothing", async (selector, hints) => {
  const outline = await (await open(SHOP)).outline(selector);
  expect(outline).toMatch(/^- \(aria_scope ".*" matched nothing: /);
  for (const hint of hints) expect(outline).toContain(hint);
});
