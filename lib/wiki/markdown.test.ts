/*
 * Checks how a page's title, excerpt and front matter are read, that splitting a page loses
 * nothing, and how links are resolved against the index. The last two tests use huge pages, which
 * only a single pass gets through in time.
 */
import { expect, test } from "vitest";
import { splitFrontMatter } from "./front-matter.ts";
import { wikiPageIndexRows } from "./index-rows.ts";
import { parseWikiMarkdown } from "./markdown.ts";

// The title comes from the front matter, else from the first top heading, else from the last name
// in docs/setup-guide. 2024 and 007 keep their spelling, but a title of 0 counts as none, so First
// #1 wins.
test.each([
  ["---\ntitle: 2024\naliases: [1.10, 007, 'a b']\ntags: notes\n---\n# Other", "2024", ["1.10", "007", "a b"]],
  ["---\ntitle: 0\naliases: x\n---\n\n## Second\n\n#  First #1 \n", "First #1", []],
  ["---\n- a\n- b\n---\ntext", "setup-guide", []],
  ["```sh\n# Install\n```\n\n# The `tarn` command\n", "The `tarn` command", []],
  ["---\r\ntitle: x\r\n---\r\ntext", "setup-guide", []],
  ["---\n---\ntitle: x", "setup-guide", []],
  ["---\ntitle: |\n  A\n\n  - b\n---\ntext", "A - b", []],
])("%j is called %s", (markdown, title, aliases) => {
  expect(parseWikiMarkdown(markdown, "docs/setup-guide")).toMatchObject({ title, aliases, tags: [] });
  const { frontMatter, body } = splitFrontMatter(markdown);
  expect(frontMatter + body).toBe(markdown);
});

test("front matter that cannot be read says where", () => {
  expect(() => parseWikiMarkdown("---\ntitle: x\ntags: *\n---\n", "a")).toThrow(
    "The page's front matter cannot be read: Alias cannot be an empty string at line 3, column 7.",
  );
});

test("an excerpt holds the words between links and code", () => {
  const text = "# Well-known\n\n![[a]] [b](c d) ![e](f) *g*\n```\ncode\n```\n> h [i] `j`";
  expect(parseWikiMarkdown(text, "a").excerpt).toBe("Wellknown g h [i] j");
  // 279 letters and an emoji of two UTF-16 units make 281, one over the limit, and half an emoji
  // must not remain.
  expect(parseWikiMarkdown(`${"a".repeat(279)}😀`, "a").excerpt).toBe("a".repeat(279));
});

test("links within a space are looked up among its pages as they are now", async () => {
  const rows = await wikiPageIndexRows(
    [
      { pagePath: "a", markdown: "[[New]] [[old]] [[a#x]] [[none]] [[b]] [c](/app/wiki?path=c&scope=org)" },
      { pagePath: "b", markdown: "# New" },
    ],
    {
      space: { orgSlug: "", projectId: "p" },
      indexed: [
        { path: "b", title: "Old", aliases: [] },
        { path: "c", title: "B", aliases: ["New"] },
      ],
    },
  );
  // Page b is found by its new title, ahead of the alias of c, and no longer by Old. The link with
  // scope=org stands in neither list.
  expect(rows[0]).toMatchObject({
    outgoing_links: [{ path: "b" }, { path: "a", heading: "x" }, { path: "b" }],
    broken_links: [{ target: "old" }, { target: "none" }],
  });
});

// Whatever reads on from each of these to the end of the page runs into the time limit here.
test.each([
  "[31m",
  "[[",
  "[[a#|",
  "[[a|",
  "[[#",
  "](",
  "[a](/app/wiki?",
  "[a](/app/@",
  "![a\\]",
  "```",
  "#\n",
  " -",
  "- \n",
])("a page full of %j is read in one pass", (unclosed) => {
  const markdown = unclosed.repeat(500_000 / unclosed.length);
  expect(parseWikiMarkdown(markdown, "a").body).toBe(markdown);
  // Now closing marks exist, but only at the far end.
  expect(parseWikiMarkdown(`${markdown} ] )`, "a").body).toHaveLength(markdown.length + 4);
});

test("front matter of many keys and aliases is read in one pass", () => {
  const keys = Array.from({ length: 20_000 }, (_, key) => `k${key}: ${key}`).join("\n");
  const markdown = `---\n${keys}\na: &a b\ntags: [${"*a,".repeat(40_000)}]\n---\n`;
  const { tags } = parseWikiMarkdown(markdown, "a");
  expect(tags).toHaveLength(40_000);
  expect(new Set(tags)).toEqual(new Set(["b"]));
});
