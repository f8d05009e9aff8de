/*
 * Draws Markdown to a string with Vue's server renderer and reads back the words, mainly to tell
 * tags that shape a text from tags that the text speaks of.
 */
import { expect, test } from "vitest";
import { createSSRApp, h } from "vue";
import { renderToString } from "vue/server-renderer";
import MarkdownNodes, { type MarkdownElements, markdownElementsKey } from "./markdown-nodes.ts";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

const drawn = (markdown: string): Promise<string> => {
  const nodes = childrenOf(parseMarkdown(markdown));
  const app = createSSRApp(() => h(MarkdownNodes, { nodes }));
  // The map of elements is empty, so the samples must not hold code, links or other nodes with
  // components of their own. As no people are provided, text is drawn as plain strings.
  return renderToString(app.provide(markdownElementsKey, {} as MarkdownElements));
};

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
  // Drawn tags go first, and only then are entities turned back. The other way round, a tag that
  // the words mention would be stripped as well.
  const words = (await drawn(markdown))
    .replace(/<[^>]*>/g, "")
    .replaceAll("&lt;", "<")
    .replaceAll("&gt;", ">");
  expect(words.trim()).toBe(read);
});

test("one blank line parts the words of all items of a list", async () => {
  const paragraphs = async (markdown: string) => (await drawn(markdown)).match(/<p\b/g)?.length ?? 0;
  expect(await paragraphs("- one\n- two\n- three")).toBe(0);
  expect(await paragraphs("- one\n- two\n\n- three")).toBe(3);
  // Here the blank line lies within the second item, and still all three get paragraphs.
  expect(await paragraphs("- one\n- two\n\n  more")).toBe(3);
});
