/*
 * Runs the documents built for wireframes and visual replies in a real Chromium and uses them as a
 * person would. Each test builds a document, opens it as a page of its own and checks what is
 * visible and, where it matters, which messages the document sent. Messages to a document are
 * posted to its own window. The list of messages is gathered from the start of the page, so the
 * tests poll it instead of waiting for single events.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { buildVisualReplyDocument } from "../visual-reply/visual-reply-document.ts";
import { buildWireframeDocument } from "../wireframe/wireframe-document.ts";

describeWith("Chromium", "the documents of agents", () => {
  const built = builtPage("product/gallery.html");

  /** The document as a page of its own, which hears itself as its frame's window would. */
  async function open(document: string): Promise<{ page: Page; told: () => Promise<unknown[]> }> {
    // Without bypassCSP a content policy in the document could stop the listener that is put into
    // it.
    const page = await built.open({
      bypassCSP: true,
      // The request for the gallery page is answered with the document instead, so it runs on the
      // origin of the built app. A top-level page is its own parent, which is why messages meant
      // for the parent arrive in the same window.
      prepare: (opened) =>
        opened.route("**/gallery.html", (route) => {
          const { origin } = new URL(route.request().url());
          const listener = "<script>told = []; addEventListener('message', ({ data }) => told.push(data))</script>";
          // Addresses of the app are pointed at the server under test. The listener goes in first
          // thing in the head, so that it hears messages sent while the rest still loads.
          const body = document.replaceAll(LOCAL_APP_ORIGIN, origin).replace("<head>", `<head>${listener}`);
          return route.fulfill({ contentType: "text/html", body });
        }),
    });
    return { page, told: () => page.evaluate("told") };
  }

  test("the components of wireframes do what their markup leaves to them", async () => {
    // Some arguments are wrong on purpose: a stepper with 'x' steps falls back to one step, and a
    // start of 9 among 3 steps becomes step 3.
    const { page, told } = await open(
      buildWireframeDocument(`<main class="tw-page p-[3px]" data-tw-version="7">
        <section x-data="twStepper('x')"><b x-text="progress"></b></section>
        <section x-data="twStepper(3, 9)"><i x-text="progress"></i><button @click="back(); goTo('x')">Back</button></section>
        <section x-data="twTabs()">
          <div data-tw-tablist><button data-tw-tab="a">First</button><button data-tw-tab="b">Second</button></div>
          <p data-tw-panel="a">One</p><p data-tw-panel="b">Two</p>
        </section>
        <section x-data="twModal()">
          <button data-tw-modal-open>Open</button>
          <div data-tw-dialog x-show="isOpen" x-trap="isOpen"><h2>Sure?</h2><button data-tw-modal-close>No</button></div>
        </section>
        <section x-data="twTable([{ n: '10' }, { n: '9' }, { n: 'ab' }], { pageSize: 2, sortKey: 'n' })">
          <input x-model="query" aria-label="Search"><button @click="nextPage()">More</button>
          <ol><template x-for="row in visibleRows" :key="row.n"><li x-text="row.n"></li></template></ol>
        </section>
        <section x-data="twToggleList('a')"><button @click="toggle('a')" x-text="isOpen('a')"></button></section>
      </main>`),
    );
    const button = (name: string) => page.getByRole("button", { name, exact: true });
    await page.getByText("Step 3 of 3").waitFor();
    expect(await page.locator("b").textContent()).toBe("Step 1 of 1");
    // The handler goes back from 3 to 2 and then asks for step 'x', which must change nothing.
    await button("Back").click();
    await page.getByText("Step 2 of 3").waitFor();

    // The arrow to the left on the first tab wraps round to the last one.
    await page.getByRole("tab", { name: "First", selected: true }).press("ArrowLeft");
    await page.getByRole("tabpanel", { name: "Second" }).waitFor();
    expect(await page.getByText("One").isVisible()).toBe(false);

    await button("Open").click();
    await page.getByRole("dialog", { name: "Sure?" }).waitFor();
    // Escape has to close the dialog without its own button being pressed.
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "hidden" });

    const rows = () => page.locator("li").allTextContents();
    // Sorted as numbers, 9 comes before 10; as text it would come after. With two rows to a page,
    // "ab" is left for the second.
    expect(await rows()).toEqual(["9", "10"]);
    await button("More").click();
    expect(await rows()).toEqual(["ab"]);
    await page.getByLabel("Search").fill("1");
    // The search is made from the second page but has a single match, so the row shows only if the
    // table leaves that page.
    expect(await rows()).toEqual(["10"]);

    // The button's name is the state itself: 'a' starts open, and one press closes it.
    await button("true").click();
    await button("false").waitFor();
    // The compiler of the utility classes knows what was never written before.
    expect(await page.locator("main").evaluate((element) => getComputedStyle(element).padding)).toBe("3px");
    expect(await told()).toContainEqual({ __twireframe: true, height: expect.any(Number) });
  });

  // The inner tabs use the key "a" again, and the panels carry classes such as grid and flex that
  // set a display of their own. Mixed-up owners or a hiding rule that is too weak would both show
  // up here.
  test("tabs and dialogs inside others are their own, and what has a layout is hidden too", async () => {
    const { page } = await open(
      buildWireframeDocument(`<main x-data="twTabs()">
        <div data-tw-tablist><button data-tw-tab="a">Shop</button><button data-tw-tab="b">People</button></div>
        <section data-tw-panel="a" class="grid" x-data="twTabs()">
          <div data-tw-tablist><button data-tw-tab="a">Name</button><button data-tw-tab="c">Place</button></div>
          <p data-tw-panel="a" class="flex">Hats</p><p data-tw-panel="c" class="tw-empty">Bergen</p>
        </section>
        <section data-tw-panel="b" class="grid" x-data="twModal()">
          <button data-tw-modal-open>Invite</button>
          <div data-tw-dialog aria-label="Invite" class="tw-panel flex">
            <span x-data="twModal()">
              <button data-tw-modal-open>Roles</button>
              <span data-tw-dialog aria-label="Roles" class="flex"><button data-tw-modal-close>Done</button></span>
            </span>
          </div>
        </section>
      </main>`),
    );
    // Playwright's getByRole passes over hidden elements, so the length of this list is the number
    // of panels or dialogs that are open.
    const shown = (role: "tabpanel" | "dialog") =>
      page
        .getByRole(role)
        .evaluateAll((elements) => elements.map((element) => element.getAttribute("aria-labelledby")));
    const click = (name: string) => page.getByText(name, { exact: true }).click();
    await page.getByText("Hats").waitFor();
    await click("Place");
    await page.getByText("Bergen").waitFor();
    // Two panels are open: the outer one for Shop and the inner one for Place. The inner choice
    // must not close the outer panel.
    expect([await page.getByText("Hats").isVisible(), (await shown("tabpanel")).length]).toEqual([false, 2]);
    await click("People");
    await click("Invite");
    await click("Roles");
    await click("Done");
    await page.getByRole("dialog", { name: "Roles" }).waitFor({ state: "hidden" });
    // Done closes the inner dialog alone, so Invite is the one still open. Bergen is hidden along
    // with the outer panel that it is in.
    expect([await page.getByText("Bergen").isVisible(), (await shown("dialog")).length]).toEqual([false, 1]);
  });

  test("a growing wireframe keeps what the person did in it", async () => {
    const markup = (rest: string) =>
      `<main data-tw-version="1"><input data-tw-key="name" aria-label="Name">${rest}</main>`;
    const { page, told } = await open(buildWireframeDocument(markup(""), { liveUpdates: true }));
    // The first height shows that the document is running. An update posted earlier might find
    // nobody listening.
    await expect.poll(told).toContainEqual({ __twireframe: true, height: expect.any(Number) });
    await page.getByLabel("Name").fill("Hats");
    // The markup breaks off inside a tag, as it can while it is still being written. The text
    // before the break has to appear all the same.
    const update = { __tarnWireframeUpdate: true, html: markup('<p class="mt-4">More <b'), final: false };
    await page.evaluate((message) => postMessage(message, "*"), update);
    await page.getByText("More").waitFor();
    // The typed value lives in the element and not in the markup, so it would be lost if the input
    // were replaced instead of kept.
    expect(await page.getByLabel("Name").inputValue()).toBe("Hats");
  });

  test("a place in a wireframe can be chosen for a comment, and its pin opens it", async () => {
    const { page, told } = await open(
      buildWireframeDocument(
        '<main data-tw-version="1"><button data-tw-key="save" onclick="document.title = 1">Save</button></main>',
      ),
    );
    await expect.poll(told).toContainEqual({ __twireframe: true, height: expect.any(Number) });
    // The pin is tied to the button by its selector, the same one that a click on the button is
    // expected to report.
    const pin = {
      id: "c1",
      x: 0.9,
      y: 0.9,
      selector: '[data-tw-key="save"]',
      offsetX: 1,
      offsetY: 1,
      label: "Comment: Why?",
    };
    const show = (picking: boolean) =>
      page.evaluate((message) => postMessage(message, "*"), { __tarnWireframeAnnotations: [pin], picking });
    await show(true);
    await page.getByRole("button", { name: "Comment: Why?" }).waitFor();
    // Pressed near its top left corner, at 3 by 3 pixels, and not in the middle as Playwright
    // would by default.
    await page.getByRole("button", { name: "Save" }).click({ position: { x: 3, y: 3 } });
    await expect.poll(told).toContainEqual(
      expect.objectContaining({
        __tarnWireframeAnnotationPoint: true,
        selector: '[data-tw-key="save"]',
        text: "Save",
      }),
    );
    // The button's own handler would have set the title to 1. While a place is being picked, a
    // click must not reach it.
    expect(await page.title()).toBe("");
    // With picking off, a press on the pin reports its id, so that its comment can be opened.
    await show(false);
    await page.getByRole("button", { name: "Comment: Why?" }).click();
    await expect.poll(told).toContainEqual(expect.objectContaining({ __tarnWireframeAnnotationOpen: true, id: "c1" }));
  });

  test("a diagram is stepped through with buttons and keys", async () => {
    // Three parts and two steps are enough to meet both ends. The backticks in the first text have
    // to come out as a code element.
    const spec = {
      nodes: Array.from({ length: 3 }, (_, index) => ({
        id: `n${index}`,
        label: `Part ${index}`,
        detail: "More of it",
      })),
      steps: [
        { from: "n0", to: "n1", text: "First `it` goes" },
        { from: "n1", to: "n2", text: "then on" },
      ],
    };
    const { page } = await open(
      buildVisualReplyDocument(`<script type="application/json" data-tarn-diagram>${JSON.stringify(spec)}</script>`),
    );
    const button = (name: string) => page.getByRole("button", { name, exact: true });
    expect(await button("Previous step").isDisabled()).toBe(true);
    await button("Next step").click();
    await page.getByText("Step 1 of 2").waitFor();
    expect(await page.locator("code").textContent()).toBe("it");
    // A part is a button named by its label and detail, and Enter on it shows both as text.
    await button("Part 1. More of it").press("Enter");
    await page.getByText("Part 1. More of it").waitFor();
    // The arrow key has to go on from step 1 even though a part was opened in between.
    await page.keyboard.press("ArrowRight");
    await page.getByText("Step 2 of 2").waitFor();
    expect(await button("Next step").isDisabled()).toBe(true);
  });

  test("a chart keeps what its author makes of it, and takes on the theme's colours wherever it says nothing", async () => {
    // The second axis has a title and no colours, so the colours read from it below must come from
    // the theme.
    const config = {
      type: "line",
      data: { labels: ["May"], datasets: [{ data: [1] }] },
      options: { scales: { y2: { position: "right", title: { display: true, text: "kr" } } } },
    };
    const { page } = await open(
      buildVisualReplyDocument(`<div data-tarn-tabs><p data-tab="One" class="t-row">First</p><div data-tab="Two" id="at"></div></div>
        <script>Tarn.chart("#at", ${JSON.stringify(config)}).then((drawn) => { chart = drawn; })</script>`),
    );
    // The chart is drawn into the second tab, which has to be opened first. The class on the first
    // panel must not keep it visible.
    await page.getByRole("button", { name: "Two" }).click();
    expect(await page.getByText("First").isVisible()).toBe(false);
    // Passed as a string because chart is a global of the page and unknown to TypeScript here.
    const look = () =>
      page.evaluate(`[
        chart.data.datasets[0].data[0],
        chart.getDatasetMeta(0).dataset.options.borderColor,
        chart.scales.y2.options.title.color,
        chart.scales.y2.options.ticks.color,
      ]`);
    await page.waitForFunction("window.chart");
    // The data is changed on the drawn chart, not in its config. If a new theme built the chart
    // anew from the config, the 7 would be a 1 again.
    await page.evaluate("chart.data.datasets[0].data = [7]; chart.update()");
    expect(await look()).toEqual([7, "rgba(44, 98, 184, 1)", "rgba(82, 82, 91, 1)", "rgba(82, 82, 91, 1)"]);
    // Sets the appearance and a single variable. The line's colour then follows from the dark
    // appearance, and the texts on the axis take the variable.
    const theme = { appearance: "dark", variables: { "--muted-foreground": "rgb(1, 2, 3)" } };
    await page.evaluate((message) => postMessage(message, "*"), { type: "tarn:visual-theme", theme });
    await expect.poll(look).toEqual([7, "rgba(132, 176, 242, 1)", "rgba(1, 2, 3, 1)", "rgba(1, 2, 3, 1)"]);
  });

  test("only what failed is told, not that a size changed while it was told of", async () => {
    // The observer makes the paragraph 90 pixels taller each time until it reaches 200, which
    // makes the browser raise its error about a resize loop. The script counts these errors, so
    // the test can be sure that they happened.
    const { page, told } = await open(
      buildVisualReplyDocument(`<p id="a">Words</p><script>
        loops = [];
        addEventListener("error", (event) => { event.preventDefault(); loops.push(event.message); });
        new ResizeObserver(([{ target }]) => {
          if (target.offsetHeight < 200) target.style.height = target.offsetHeight + 90 + "px";
        }).observe(a);
      </script>`),
    );
    await expect.poll(() => page.evaluate("loops.length")).toBeGreaterThan(0);
    // Thrown from a timer, so that it becomes an uncaught error of the page and doesn't reject the
    // evaluate call.
    await page.evaluate("void setTimeout(() => missing())");
    // Expects a type in every message: one without it would throw here.
    const failures = async () =>
      (await told()).filter((message) => (message as { type: string }).type.endsWith("error"));
    await expect.poll(failures).toHaveLength(1);
  });

  test("a theme can't end its script, and only what it may set is set", async () => {
    // One value tries to close the script, one is 2,000 characters long, and --own is a name that
    // themes may not set. The background is an ordinary value that has to get through.
    const theme = {
      appearance: "dark",
      variables: {
        "--card": "</script><h1>Out</h1>",
        "--background": "rgb(1, 2, 3)",
        "--ring": "x".repeat(2_000),
        "--own": "1",
      },
    } as const;
    // In a replacement string "$&" stands for the matched text. The body has to appear with these
    // characters unchanged.
    const { page, told } = await open(buildVisualReplyDocument("<p>$& words</p>", theme));
    await page.getByText("$& words").waitFor();
    const value = (name: string) =>
      page.evaluate((property) => document.documentElement.style.getPropertyValue(property), name);
    // The value with the closing tag is set as plain text; the long one and the unknown name are
    // dropped without a trace.
    expect(await Promise.all(["--card", "--ring", "--own"].map(value))).toEqual([theme.variables["--card"], "", ""]);
    expect(await page.locator("h1").count()).toBe(0);
    expect(await page.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe("rgb(1, 2, 3)");
    await expect.poll(told).toHaveLength(1);
  });
});
