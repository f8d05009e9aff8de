/*
 * Opens a built page in Chromium, feeds it markdown through two functions on its window and checks
 * what is drawn. The tests hand over a text whole with `open`, or growing with `stream`, and wait
 * for words or elements before they assert, since drawing may go on after a call returns. Where
 * rounds on one page look for the same thing, the page is emptied or shown another text in
 * between, so that a wait is not met by the round before.
 */
import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPage, type OpenOptions } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";

type Answer = { say(markdown: string, streaming: boolean): void; open(markdown: string): void; moves: string[] };

const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;
const drawings = {
  diagram: fence("mermaid", "flowchart TD\n  a[Order] --> b[Paid]\n  b --> c[Sent]\n  c --> d[There]"),
  architecture: fence(
    "likec4",
    "specification { element part }\nmodel { web = part; api = part; web -> api }\nviews { view index { include * } }",
  ),
  wireframe: fence("html type=twireframe", '<main data-tw-version="1"><div style="height:300px">Orders</div></main>'),
  data: fence("tarn-ui", '{"bars":{"items":[{"label":"March","value":1},{"label":"April","value":2}]}}'),
  page: fence("html type=tvisual", '<div style="height:300px">Try it</div>'),
  formula: "$$\n\\frac{1}{2}\n$$",
  picture: `![Hat](data:image/svg+xml,${encodeURIComponent("<svg xmlns='http://www.w3.org/2000/svg' width='300' height='200'/>")})`,
};
/**
 * The answer follows the order of the keys. The test of a drawing that never comes cuts at the
 * architecture, so the diagram has to stay right before it.
 */
const answer = Object.entries(drawings)
  .map(([name, drawing]) => `Here is the ${name}.\n\n${drawing}\n\nWords below the ${name}.`)
  .join("\n\n");

describeWith("Chromium", "an answer in a window", () => {
  const built = builtPage("product/transcript/markdown/fixtures/answer.html");

  // Main gives documents in frames a policy of their own; here they would have the page's. All of an answer is in sight:
  // the browser lays out no frame that is not.
  const open = (options: OpenOptions = {}) =>
    built.open({
      bypassCSP: true,
      viewport: { width: 1_000, height: 4_000 },
      reducedMotion: "no-preference",
      ...options,
    });

  // Playwright passes one argument into the page, so the method's name and its values travel as a
  // pair.
  const call = (page: Page, name: "say" | "open", ...args: unknown[]) =>
    page.evaluate(
      ([method, values]) => (window as unknown as Record<string, (...all: unknown[]) => void>)[method]!(...values),
      [name, args] as const,
    );
  const moves = (page: Page) => page.evaluate(() => (window as unknown as Answer).moves);

  async function stream(page: Page, markdown: string): Promise<void> {
    // Each call hands over the whole text so far. 100 characters go as 40 and 80 while streaming,
    // then as 100 at the end; a text of 40 or fewer comes only with the last call.
    for (let length = 40; length < markdown.length; length += 40)
      await call(page, "say", markdown.slice(0, length), true);
    await call(page, "say", markdown, false);
  }

  test("no text moves when the drawings above it arrive, nor when the thread is opened again", async () => {
    const page = await open({
      // A busy machine draws slowly, and the text is to wait for it here.
      prepare: (opened) =>
        opened.addInitScript(() => {
          // The browser's own timer is kept first; the replacement would otherwise call itself
          // without end.
          const { setTimeout: later } = window;
          Object.assign(window, {
            // Delays of exactly 2,000 ms become 1,000,000 ms, nearly 17 minutes, so they do not
            // run out during the test. Others stay as they are.
            setTimeout: (run: () => void, ms?: number) => later(run, ms === 2_000 ? 1_000_000 : ms),
          });
        }),
    });
    await stream(page, answer);
    for (const name of Object.keys(drawings)) {
      await page.getByText(`Words below the ${name}.`).waitFor();
    }
    expect(await moves(page)).toEqual([]);

    await call(page, "open", answer);
    // `first()` looks again each time, so the wait ends once no undrawn element is left. Without
    // it, several matches would break Playwright's strict mode.
    await page.locator("[data-drawn=false]").first().waitFor({ state: "detached" });
    expect(await moves(page)).toEqual([]);
  });

  test("a drawing that never comes holds no text", async () => {
    // A handler that neither answers nor aborts leaves the request pending, so the part neither
    // arrives nor fails.
    const page = await open({ prepare: (opened) => opened.route("**/mermaid-block*.js", () => {}) });
    await stream(page, answer.slice(0, answer.indexOf("\n\nHere is the architecture")));
    await page.getByText("Words below the diagram.").waitFor();
  });

  test("what ends an answer is drawn, however much of it came with the end of the stream", async () => {
    const page = await open({ reducedMotion: "reduce" });
    const ends = [
      [drawings.formula, ".katex"],
      [drawings.picture, "[data-image-loaded]"],
      [drawings.page, "[data-drawn=true] iframe"],
      [fence("tarn-findings", '[{"title":"Rounded twice"}]'), "[data-testid=findings]"],
    ] as const;
    for (const [end, drawn] of ends) {
      // Of its last three back-ticks, a fence streams two, one or none; the formula stops after
      // one dollar, after the line break or before it.
      for (const missing of [1, 2, 3]) {
        // The drawing of the round before must be gone, or the last wait would find it at once.
        await call(page, "open", "");
        await page.locator(drawn).waitFor({ state: "detached" });
        await call(page, "say", end.slice(0, -missing), true);
        await call(page, "say", end, false);
        await page.locator(drawn).waitFor({ state: "attached" });
      }
    }
  });

  test("words that nobody can read break neither their answer nor the next one", async () => {
    const page = await open();
    const steps = Array.from({ length: 400 }, (_, level) => `${"  ".repeat(level)}- step`).join("\n");
    // Each opening has 26 characters and none is closed. Cut at 20,000, the text ends six
    // characters into the 770th, within a tag.
    const spans = '<span style="color:red">a '.repeat(3_000);
    const nested = `${"> ".repeat(32)}${"_*".repeat(240)}a${"*_".repeat(240)}`;
    for (const words of ["> ".repeat(3_000), steps, "*a_".repeat(8_000), spans, spans.slice(0, 20_000), nested]) {
      await call(page, "open", `${words}\n\nThe last line.`);
      await page.getByText("The last line.", { exact: true }).waitFor();
      await call(page, "open", "The next answer.");
      await page.getByText("The next answer.", { exact: true }).waitFor();
    }
  });

  test("references of a long answer lead where its end says", async () => {
    const page = await open();
    // 21 characters 250 times make 5,250, more than the 4,000 from which `chunkStreamingMarkdown`
    // cuts by default, so the definitions stand far behind the words that refer to them.
    const words = "Words of an answer.\n\n".repeat(250);
    const long = `Read [the guide][1].[^a]\n\n${words}[1]: https://example.com/guide\n\n[^a]: It is old.`;
    const guide = page.getByRole("link", { name: "the guide" });
    for (const show of [
      () => call(page, "open", long),
      () => stream(page, long),
      () => stream(page, long.replace(words, "")),
    ]) {
      await show();
      await expect.poll(() => guide.getAttribute("href")).toBe("https://example.com/guide");
      // The mark in the text, and the one before the note.
      await expect.poll(() => page.getByText("[a]", { exact: true }).count()).toBe(2);
      await call(page, "open", "");
      await guide.waitFor({ state: "detached" });
    }
  });

  test("a long address in a table leaves the other columns their room", async () => {
    const page = await open();
    const address = `https://example.com/${"orders/".repeat(20)}`;
    const words = "Sums of all countries | Internationalization of taxes | Before the first of April";
    await call(page, "open", `| A | B | C | D |\n|---|---|---|---|\n| ${words} | ${address} |`);
    await page.getByRole("link").waitFor();
    const table = page.locator("[data-stream-markdown=table]");
    // The difference is how many pixels of the content stick out of the frame; at 0 it need not
    // scroll sideways.
    expect(await table.evaluate((frame) => frame.scrollWidth - frame.clientWidth)).toBe(0);
  });

  test("a model has as many views as its author can give it", async () => {
    const page = await open();
    const model = (count: number) => {
      const views = Array.from({ length: count }, (_, index) => `view v${index} { include * }`);
      return fence("likec4", `specification { element e }\nmodel { a = e }\nviews {\n${views.join("\n")}\n}`);
    };
    await call(page, "open", model(13));
    await page.getByText("too much detail for one diagram").waitFor();
    await call(page, "open", model(12));
    await page.getByRole("combobox", { name: "View" }).click();
    await expect.poll(() => page.getByRole("option").count()).toBe(12);
  });

  test("a picture of where things run, written as agents are taught, has every part and names machines as such", async () => {
    const guide = await readFile("lib/agent-runs/guidance/texts/c4.md", "utf8");
    // The info word stays at the start of the piece, so back-ticks alone make it a fence again
    // below.
    const example = guide.split("```").find((text) => text.startsWith("likec4") && text.includes("deploymentNode"))!;
    const page = await open();
    // Only the first match is replaced. The second instance is why the API is expected twice.
    const twice = example.replace("instanceOf store", "instanceOf store\n      instance2 = instanceOf api");
    await call(page, "open", `\`\`\`${twice}\`\`\``);
    await page.getByText("Database server").first().waitFor();
    const words = (await page.locator("[data-markdown]").innerText()).replace(/\s+/g, " ");
    expect(words.match(/\bAPI\b/g)).toHaveLength(2);
    expect(words).toContain("App server machine");
  });

  test("an answer is drawn over nothing around it", async () => {
    const page = await open();
    // One rule is raised 5em while `\smash` keeps the line from growing with it; the other is
    // pushed 15em to the left. Unclipped, they would reach beyond the answer.
    await call(
      page,
      "open",
      "$\\smash{\\raisebox{5em}{\\rule{9em}{3em}}}$ up, and $\\hspace{-15em}\\rule{9em}{1em}$ aside",
    );
    const rule = page.locator(".katex-rule").first();
    await rule.waitFor({ state: "attached" });
    const isSeen = await page.locator("[data-markdown]").evaluate((view) => {
      const { top, left } = view.getBoundingClientRect();
      // Fifteen steps of 10 pixels probe from 20 to 160 pixels away, up and to the right above the
      // answer and to the left beside its top. Outside the window `elementFromPoint` gives null.
      const around = [...Array(15).keys()].flatMap((step) => [
        document.elementFromPoint(left + 20 + 10 * step, top - 20 - 10 * step),
        document.elementFromPoint(left - 20 - 10 * step, top + 10),
      ]);
      return around.some((element) => element && view.contains(element));
    });
    expect(isSeen).toBe(false);
  });
});
