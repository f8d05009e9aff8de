import { expect, test } from "vitest";
import { forumEmbedMarkdown, forumMediaKind, parseForumEmbed, safeForumMediaUrl } from "../forum-media.ts";
import { forumContainsPattern, forumEditedBody } from "./inputs.ts";

const id = "9b2f6a10-0000-4000-8000-00000000000a";

test.each([
  [`/api/forum/attachments/${id}`, true],
  [`/A/${id.toUpperCase()}?version=2#top`, true],
  [`/api/artifacts/${id}/more`, false],
  [`/api/workspace/${id}`, false],
  ["https://example.com/a.png", true],
  ["http://example.com/a.png", false],
  ["https://me:secret@example.com/", false],
  ["https://me@example.com/", false],
  ["//example.com/a.png", false],
  ["https:\\\\example.com", false],
  ["https://example.com/a b.png", false],
  ["java\nscript:alert(1)", false],
  ["data:text/html,x", false],
  ["a.png", false],
  ["", false],
])("a post may load %j: %s", (url, safe) => {
  expect(safeForumMediaUrl(url)).toBe(safe ? url : null);
});

test("an address of the web is answered in its normal form", () => {
  expect(safeForumMediaUrl("HTTPS://Example.com")).toBe("https://example.com/");
});

test("an embed is written as a block of one line, which reads back", () => {
  const embed = { url: `/a/${id}`, kind: "artifact", title: "A `plan`\n```" };
  const unordered = { title: embed.title, size: 3, url: embed.url, kind: embed.kind };
  const [opening, json = "", closing, ...rest] = forumEmbedMarkdown(unordered).split("\n");
  expect([opening, closing, rest]).toEqual(["```tarn-embed", "```", []]);
  expect(Object.keys(JSON.parse(json))).toEqual(["url", "kind", "title"]);
  expect(parseForumEmbed(JSON.parse(json))).toEqual(embed);
});

test.each([
  ["no title", { url: `/a/${id}`, kind: "file" }, "Attachment"],
  ["a title that is no text", { url: `/a/${id}`, kind: "file", title: 5 }, "Attachment"],
  ["a long title", { url: `/a/${id}`, kind: "file", title: `${"x".repeat(199)}😀` }, "x".repeat(199)],
  ["an unknown kind", { url: `/a/${id}`, kind: "script", title: "x" }, undefined],
  ["an unsafe address", { url: "file:///etc/passwd", kind: "file", title: "x" }, undefined],
  ["no object", null, undefined],
])("an embed with %s", (_case, value, title) => {
  expect(parseForumEmbed(value)?.title).toBe(title);
  if (title === undefined) expect(() => forumEmbedMarkdown(value)).toThrow("Invalid forum media URL or kind");
});

test.each([
  ["image/webp", "image"],
  ["video/mp4", "video"],
  ["application/pdf", "pdf"],
  ["text/html", "artifact"],
  ["text/csv", "file"],
])("%s is shown as %s", (mediaType, kind) => {
  expect(forumMediaKind(mediaType)).toBe(kind);
});

test.each([
  [" Better \n", "Better"],
  [" \n", null],
  [` ${"x".repeat(64_000)} `, "x".repeat(64_000)],
  ["x".repeat(64_001), null],
])("an edited post is trimmed, then measured", (body, expected) => {
  expect(forumEditedBody(body)).toBe(expected);
});

test("a search finds its own characters, not patterns", () => {
  expect(forumContainsPattern("100%_a\\b")).toBe("%100\\%\\_a\\\\b%");
});
