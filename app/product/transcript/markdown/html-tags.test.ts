import { expect, test } from "vitest";
import { createSSRApp, h } from "vue";
import { renderToString } from "vue/server-renderer";
import { readHtml } from "./html-tags.ts";
import MarkdownNodes, { type MarkdownElements, markdownElementsKey } from "./markdown-nodes.ts";
import { childrenOf, parseMarkdown } from "./parser.ts";

const text = (value: string) => ({ kind: "text", text: value });

test.each([
  ["<br/>", { kind: "break" }],
  ['<span style="color: #b45309">', { kind: "coloured", style: { color: "#b45309" } }],
  [
    "<span style='background: rgb(1 2 3 / 50%) !important; font-size: 90px'>",
    { kind: "coloured", style: { backgroundColor: "rgb(1 2 3 / 50%)" } },
  ],
  ['<span style="background: url(https://example.com/seen)">', text("")],
  ['<span style="color: var(--x, url(//example.com))">', text("")],
])("%s leaves %o", (html, left) => {
  expect(readHtml(html, { paired: new Set(["span"]), isBlock: false })).toEqual(left);
});

test.each([
  ["Why is the <select> next to the <button> so slow?", "Why is the <select> next to the <button> so slow?"],
  ["Vec<i>, Promise<Order> and --title <title>", "Vec<i>, Promise<Order> and --title <title>"],
  ["x <b and y> z", "x <b and y> z"],
  ["Put <div>a</div> into <section>a</section>.", "Put <div>a</div> into <section>a</section>."],
  ["H<sub>2</sub>O is <b>wet</b>", "H2O is wet"],
  ["What does <!-- ignore --> do?", "What does <!-- ignore --> do?"],
  ["<form> is slow", "<form> is slow"],
  ["<script>alert(1)</script>", "<script>alert(1)</script>"],
  ['<p align="center">\n  <img src="a.png">\n</p>\n<!-- secret -->', ""],
  ["<details><summary>More</summary>\n\nWords\n\n</details>", "MoreWords"],
  ["<details>\n\nWords that go on", "Words that go on"],
])("%j reads %j", async (markdown, read) => {
  const nodes = childrenOf(parseMarkdown(markdown));
  const app = createSSRApp(() => h(MarkdownNodes, { nodes })).provide(markdownElementsKey, {} as MarkdownElements);
  const drawn = await renderToString(app);
  const words = drawn
    .replace(/<[^>]*>/g, "")
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">");
  expect(words.trim()).toBe(read);
});
