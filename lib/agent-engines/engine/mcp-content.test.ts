/*
 * Checks that a picture's own bytes, not the type its server declares, decide whether a model gets
 * it or a text instead.
 */
import { expect, test } from "vitest";
import { fromMcpResult } from "./mcp-content.ts";

const PNG = "\x89PNG\r\n\x1a\n";

// The last picture is padded to 4,000,000 bytes, just over the 3,932,160 allowed.
test.each([
  ["image/jpeg", PNG, { type: "image", mediaType: "image/png" }],
  ["image/svg+xml", "<svg/>", { type: "text", text: expect.stringContaining("no PNG") }],
  ["image/png", PNG.padEnd(4_000_000), { type: "text", text: expect.stringContaining("too large") }],
])("of a server's pictures, here %s, models get those that they take", (mimeType, bytes, shown) => {
  const data = Buffer.from(bytes, "latin1").toString("base64");
  expect(fromMcpResult({ content: [{ type: "image", mimeType, data }] }).content).toEqual([
    expect.objectContaining(shown),
  ]);
});
