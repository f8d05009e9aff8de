/*
 * Checks which wiki requests pass their schemas and which image addresses a page that was read may
 * carry. Requests go through `received`; the image addresses are tried on the `assets` field
 * alone, which spares building a whole page reply.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { wiki, wikiReadSchema } from "./wiki.ts";

const id = "11111111-2222-3333-4444-555555555555";
/**
 * Forty lowercase hex digits. It needs its letters, since the upper-case row would otherwise
 * change nothing; `slice(1)` leaves 39 digits, one too few.
 */
const revision = "0123456789abcdef0123456789abcdef01234567";
const accepted = expect.any(Object);
const image = { name: "a.png", mimeType: "image/png", baseRevision: revision };

// Only `wiki.save` takes a null `baseRevision`, yet the key itself must be there. The last upload
// row fails for its null revision, not for its empty `base64`, which has no lower limit.
test.each([
  ["wiki.open", {}, {}],
  ["wiki.open", { scope: { kind: "project", projectId: id } }, accepted],
  ["wiki.open", { scope: { kind: "project" } }, refused],
  ["wiki.open", { scope: { kind: "org", projectId: id } }, refused],
  ["wiki.read", { path: "p".repeat(300) }, accepted],
  ["wiki.read", { path: "p".repeat(301) }, refused],
  ["wiki.read", { path: "" }, refused],
  ["wiki.save", { path: "setup", markdown: "", baseRevision: null }, accepted],
  ["wiki.save", { path: "setup", markdown: "" }, refused],
  ["wiki.save", { path: "setup", markdown: "x".repeat(512_001), baseRevision: null }, refused],
  ["wiki.restore", { path: "setup", revision, baseRevision: revision }, accepted],
  ["wiki.restore", { path: "setup", revision, baseRevision: null }, refused],
  ["wiki.restore", { path: "setup", revision: revision.toUpperCase(), baseRevision: revision }, refused],
  ["wiki.rename", { from: "a", to: "b", baseRevision: revision.slice(1) }, refused],
  ["wiki.rename", { from: "a", to: "b", baseRevision: null }, refused],
  ["wiki.remove", { path: "a", replacementPath: "b", baseRevision: revision }, accepted],
  ["wiki.remove", { path: "a", baseRevision: null }, refused],
  ["wiki.uploadAsset", { ...image, base64: "x".repeat(13_981_016) }, accepted],
  ["wiki.uploadAsset", { ...image, base64: "x".repeat(13_981_017) }, refused],
  ["wiki.uploadAsset", { ...image, base64: "", baseRevision: null }, refused],
] as const)("%s keeps its limits", (name, request, expected) => {
  expect(received(wiki[name], request)).toEqual(expected);
});

// An asset must bring its image inline: a data URL of another media type fails, and so does a web
// address.
test.each([
  ["data:image/svg+xml;base64,PHN2Zz4=", true],
  ["data:text/plain;base64,aGVsbG8=", false],
  ["https://example.com/a.png", false],
])("a page shows the image %s: %s", (url, shown) => {
  const asset = { id, path: "assets/a.png", mime_type: "image/png", url };
  expect(wikiReadSchema.shape.assets.safeParse([asset]).success).toBe(shown);
});
