/*
 * Checks what an agent is told about an element by putting a small document into a page and making
 * the same tool calls an agent would. A walk with browser_dom_node leads from the uid "root" down
 * to the element, and browser_dom_context then answers for the uid found there. The answer goes
 * through the shared schema, so a changed shape fails as well as a wrong value. Several
 * expectations restate limits set in the modules under test, so changing a depth or a length there
 * means changing it here.
 */
import { expect } from "vitest";
import { elementContextSchema } from "#shared/preview-element.ts";
import { testWith } from "#test/machine.ts";
import { previewedPages } from "#test/previewed-page.ts";

const test = testWith("Chromium");
const pages = previewedPages();

/** What an agent would be told about the element with the id "it", or about the page's first element of a kind. */
async function contextOf(html: string, tag = "#it", script = "") {
  const page = await pages.open(`<!doctype html>${html}`);
  // The script has to run before the context is asked for, so that the address or the framework's
  // properties it sets are already there to be read.
  await page.frame.evaluate(script);
  // An answer lists just the direct children, so the search asks again for each level. All
  // children of a node are compared before the first of them is entered, and "" sends the caller
  // on to the next sibling.
  const uidOf = async (uid: string): Promise<string> => {
    const { data } = await page.run("browser_dom_node", { uid });
    const { children } = (data as { node: { children: { uid: string; tag: string; id: string }[] } }).node;
    const found = children.find((child) => `#${child.id}` === tag || child.tag === tag);
    if (found) return found.uid;
    for (const child of children) {
      const inside = await uidOf(child.uid);
      if (inside) return inside;
    }
    return "";
  };
  const { data } = await page.run("browser_dom_context", { uid: await uidOf("root") });
  return elementContextSchema.parse(data);
}

test("tells nothing of a secret field", async () => {
  const { element, outerHtml, nearbyHtml, liveState } = await contextOf(
    `<p><input id="it" type="password" value="hunter2" title="hunter2"></p>`,
  );
  expect(element).toMatchObject({ text: "[redacted]", readableText: "[redacted]", selector: "#it" });
  expect(liveState.value).toBe("[redacted]");
  // The secret also stands in the title, so hiding the value alone would not pass.
  expect(JSON.stringify([element, outerHtml, nearbyHtml])).not.toContain("hunter2");
});

test("tells of an element without the secrets in and around it", async () => {
  const { element, nearbyHtml, outerHtml, page } = await contextOf(
    `<div><span>Total</span><b>12</b><i id="session-panel">s3cret</i>
      <a href="back?code=s3cret&page=2#/x?access_token=s3cret" data-token="s3cret" data-tokenizer="fast">Go</a>
      <script>"s3cret"</script></div>`,
    "div",
    `history.replaceState(null, "", "/?token=s3cret")`,
  );
  // The words of the i element and of the script are missing, and single blanks join what the
  // separate elements hold.
  expect(element.readableText).toBe("Total 12 Go");
  // The placeholder is percent-encoded within an address, and the ampersand is escaped because
  // this is markup. The harmless page=2 stays, and the query inside the fragment is covered too.
  expect(outerHtml).toContain("?code=%5Bredacted%5D&amp;page=2#/x?access_token=%5Bredacted%5D");
  // A name that merely contains "token" within a longer word, like data-tokenizer, keeps its
  // value.
  expect(outerHtml).toContain(`data-token="[redacted]" data-tokenizer="fast"`);
  expect(page).toMatchObject({ navigationRedacted: true });
  expect(JSON.stringify([page, nearbyHtml])).not.toContain("s3cret");
});

test("bounds the markup of a large element", async () => {
  const deep = `${"<div>".repeat(9)}deep${"</div>".repeat(9)}`;
  const { outerHtml, nearbyHtml } = await contextOf(`<div id="it">${deep}</div><p title="${"x".repeat(20_000)}">`);
  // The element is at depth 0 and the nine inner divs at 1 to 9. The one at depth 8 is still
  // written but has "…" for its content, so eight inner tags open and nine close, the last being
  // the element's own.
  expect(outerHtml).toContain(`${"<div>".repeat(8)}…${"</div>".repeat(9)}`);
  expect(nearbyHtml).toHaveLength(12_000);
});

// Plain tags like "p" and the context object are left out of the stack. In the last case the
// owners are followed instead of the parents, so Frame is missing, and the file is the stack's
// address without origin, query and position.
test.each([
  [
    "vue",
    `it.__vueParentComponent = { type: { __file: "src/Card.vue" }, parent: { type: { name: "Shop" } } }`,
    [
      { framework: "vue", component: "Card.vue", file: "src/Card.vue" },
      { framework: "vue", component: "Shop" },
    ],
  ],
  [
    "react",
    `it.__reactFiber$a1 = {
      elementType: "p",
      return: {
        elementType: function Card() {},
        _debugSource: { fileName: "src/card.tsx", lineNumber: 14 },
        return: { elementType: { displayName: "ThemeContext" } },
      },
    }`,
    [{ framework: "react", component: "Card", file: "src/card.tsx", line: 14 }],
  ],
  [
    "react, when it knows in whose code the element stands",
    `it.__reactFiber$a1 = {
      elementType: "p",
      _debugStack: { stack: "Error\\n  at jsxDEV (https://a/react.js:1:2)\\n  at Card (https://a/src/card.tsx?t=5:9:2)" },
      _debugOwner: { elementType: {}, type: function Card() {}, _debugOwner: { name: "Page" } },
      return: { elementType: function Frame() {} },
    }`,
    [
      { framework: "react", component: "Card", file: "/src/card.tsx" },
      { framework: "react", component: "Page" },
    ],
  ],
])("names the components of %s that drew an element", async (_framework, script, stack) => {
  const { source, sourceStack } = await contextOf(`<div id="it"></div>`, "#it", script);
  expect(sourceStack).toEqual(stack);
  expect(source).toEqual(stack[0]);
});

test("gives a selector that finds the element again", async () => {
  const html = `<div class="a b:c d"><span></span><span></span><em></em><span><b></b></span></div>`;
  const { element } = await contextOf(html, "b");
  // Two classes are kept, with the colon escaped. The em does not count for nth-of-type, so the
  // fourth child is the third span, and the b, alone of its kind, needs no number.
  expect(element.selector).toBe("body > div.a.b\\:c > span:nth-of-type(3) > b");
  expect(element.ancestors).toHaveLength(4);
});

test("gives a selector that outlives a reload, for what a kit added while an outline stood in the page", async () => {
  const page = await pages.open("<!doctype html><div>Hats</div>");
  const childrenOf = async (uid: string) => {
    const { data } = await page.run("browser_dom_node", { uid });
    return (data as { node: { children: { uid: string }[] } }).node.children;
  };
  // The parser adds a head even where the source has none, so the body comes second.
  const [, body] = await childrenOf("root");
  const [hats] = await childrenOf(body!.uid);
  await page.run("browser_dom_highlight", hats);
  await page.frame.evaluate(`document.body.insertAdjacentHTML("beforeend", '<div id="_r_7_">Buy</div>')`);
  const added = (await childrenOf(body!.uid)).at(-1);
  const { data } = await page.run("browser_dom_context", added);
  // The id _r_7_ counts as made up anew on each drawing, so the selector falls back to the path,
  // in which Hats is the first div.
  expect(elementContextSchema.parse(data).element.selector).toBe("body > div:nth-of-type(2)");
});
