/*
 * Pins down which fences `splitMarkdownBlocks` takes out of a message, closed or cut off, what it
 * leaves in the text, and by which marks `isWireframeHtmlFence` knows a wireframe.
 */
import { expect, test } from "vitest";
import { isWireframeHtmlFence, splitMarkdownBlocks } from "./blocks.ts";

const fence = (info: string, body = "{}") => `\`\`\`${info}\n${body}\n\`\`\`\n`;

test("blocks with a drawing of their own are taken out of the text", () => {
  // The line break after a closing fence goes with the fence, so the text between begins with just
  // one. The `ts` fence has no drawing and stays text, back-ticks included.
  const text = `Before\n\n${fence("tarn-ui")}\nBetween\n${fence("html type=twireframe", "<main></main>")}${fence("ts", "x")}`;
  expect(splitMarkdownBlocks(text)).toEqual([
    { kind: "markdown", content: "Before\n\n" },
    { kind: "widget", code: "{}" },
    { kind: "markdown", content: "\nBetween\n" },
    { kind: "twireframe", code: "<main></main>" },
    { kind: "markdown", content: fence("ts", "x") },
  ]);
});

test("what is half written is drawn while it streams; afterwards only a diagram is", () => {
  // The fence is never closed, so only its kind and `streaming` decide.
  const open = (info: string, streaming: boolean) => splitMarkdownBlocks(`\`\`\`${info}\nab`, { streaming });
  expect(open("likec4", false)).toEqual([{ kind: "likec4", code: "ab" }]);
  expect(open("likec4", true)).toEqual([{ kind: "likec4", code: "ab", streaming: true }]);
  expect(open("tarn-ui", true)).toEqual([{ kind: "widget", code: "ab", streaming: true }]);
  expect(open("html type=twireframe", true)).toEqual([{ kind: "twireframe", code: "ab" }]);
  expect(open("tarn-ui", false)).toMatchObject([{ kind: "markdown" }]);
  // One or two back-ticks on the last line may begin the closing fence, so they are left out of
  // the code.
  for (const end of ["\n`", "\n``"]) {
    const [block] = splitMarkdownBlocks(`\`\`\`likec4\nab${end}`, { streaming: true });
    expect(block).toEqual({ kind: "likec4", code: "ab", streaming: true });
  }
});

// The mark counts only as an attribute with a value, not within a comment or another attribute's
// quotes. The info text alone is enough, even with no body.
test.each([
  ["html", '<main data-tw-version="1">', true],
  ["html", "<main DATA-TW-VERSION=1>", true],
  ["html", "<!-- <main data-tw-version='1'> --><p>", false],
  ["html", "<main data-tw-version><p>", false],
  ["html", "<p title='data-tw-version=1'>", false],
  ["ts", '<main data-tw-version="1">', false],
  ["html type=twireframe", "", true],
])("a fence of %s with %s is a wireframe: %s", (info, body, expected) => {
  expect(isWireframeHtmlFence(info, body)).toBe(expected);
});

test("the sources of an answer stand apart when every one of them can be read", () => {
  const answer = "Done.\n\nReferences:\n- `src/tax.ts:38`\n- https://example.com/rates\n";
  expect(splitMarkdownBlocks(answer)).toEqual([
    { kind: "markdown", content: "Done." },
    {
      kind: "references",
      items: [
        { kind: "file", text: "src/tax.ts:38" },
        { kind: "link", text: "https://example.com/rates", url: "https://example.com/rates" },
      ],
    },
  ]);
  // No blank line before the heading, an item that is no source, or no items at all: each keeps
  // the message in one piece.
  for (const plain of [answer.replace("\n\nRef", "\nRef"), `${answer}- some thoughts\n`, "Done.\n\nReferences:\n"]) {
    expect(splitMarkdownBlocks(plain)).toEqual([{ kind: "markdown", content: plain }]);
  }
});
