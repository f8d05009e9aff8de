/*
 * Checks how `withBlocks` puts stored blocks in place of chip markers and breaks the lines around
 * them.
 */
import { expect, test } from "vitest";
import { attachmentMarker } from "../../conversation/composer/input/prompt-files.ts";
import { withBlocks } from "./post-draft.ts";

const blocks = new Map([
  ["a", "```tarn-embed\n{}\n```"],
  ["b", "![Map](/x)"],
]);

test.each([
  ["See [a] and say", "See\n```tarn-embed\n{}\n```\nand say"],
  ["[a] [b]", "```tarn-embed\n{}\n```\n![Map](/x)"],
  ["One\n[b]\nTwo", "One\n![Map](/x)\nTwo"],
  ["See [c] later", "See later"],
])("a post written as %j is stored with its media on lines of their own", (written, stored) => {
  // A letter in brackets becomes a real marker. `c` has no block, so its marker vanishes from the
  // text.
  const text = written.replace(/\[(.)\]/g, (_, id) => attachmentMarker(id));
  expect(withBlocks(text, blocks)).toBe(stored);
});
