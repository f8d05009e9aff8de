/*
 * Feeds `chunkStreamingMarkdown` growing beginnings of one text and checks that finished chunks
 * stay as they were and that no block is split.
 */
import { expect, test } from "vitest";
import { chunkStreamingMarkdown } from "./chunks.ts";

const text = [
  "# Rates",
  "",
  ...Array.from({ length: 40 }, (_, index) => [
    `Paragraph ${index}.`,
    "",
    "- an item",
    "",
    "  with more",
    "",
    "```md",
    "# no heading",
    "",
    "Not a paragraph.",
    "```",
    "",
    "$$",
    "",
    "x",
    "$$",
    "",
  ]).flat(),
].join("\n");

test("what was cut off stays the same while the text grows, and never cuts a block in two", () => {
  let before: string[] = [];
  // Steps of seven characters also stop in the middle of lines.
  for (let length = 0; length <= text.length; length += 7) {
    const { chunks, tail } = chunkStreamingMarkdown(text.slice(0, length), { minChunkChars: 200 });
    expect(chunks.join("") + tail).toBe(text.slice(0, length));
    expect(chunks.slice(0, before.length)).toEqual(before);
    before = chunks;
  }
  expect(before.length).toBeGreaterThan(10);
  for (const chunk of before) {
    expect(chunk.length).toBeGreaterThanOrEqual(200);
    // A fence opens with `md` and closes bare, so a whole one counts twice here and once as an
    // opening.
    expect(chunk.match(/^```/gm)?.length ?? 0).toBe(2 * (chunk.match(/^```md/gm)?.length ?? 0));
    expect((chunk.match(/^\$\$/gm)?.length ?? 0) % 2).toBe(0);
    expect(chunk).not.toMatch(/^ {2}with more/);
  }
});

test("a short text is not cut", () => {
  // 3 characters 1,333 times make 3,999, one below the default of 4,000.
  expect(chunkStreamingMarkdown("a\n\n".repeat(1_333))).toEqual({ chunks: [], tail: "a\n\n".repeat(1_333) });
});
