/*
 * Checks where addresses lead: first those of the cloud app, turned into hash routes, then links
 * in a rendered text, which may open here, open in a new window, stay on the page or remain plain
 * text.
 */
import { expect, test } from "vitest";
import { resolveAppPath } from "./app-paths.ts";
import { resolveMarkdownLink } from "./markdown-links.ts";

/**
 * Has the form of a UUID. `/a/` with this id becomes a link below, while `/a/report` stays text.
 */
const ID = "3f2504e0-4f89-11d3-9a0c-0305e82c3301";
const newWindow = (href: string) => ({ href, target: "_blank", rel: "noopener noreferrer" });
const inApp = (route: string) => ({ href: route, to: route });

// The host is ignored here. `/app/%ZZ` cannot be decoded, so it is used as written and its percent
// sign is encoded once more, to `%25ZZ`.
test.each([
  ["/app/thread?user=a%20b", "#/threads?user=a%20b"],
  ["/app/thread/ask?prompt=x", "#/new?prompt=x"],
  [`/app/thread/${ID}#prompt-1`, `#/thread/${ID}#prompt-1`],
  ["/app/settings", "#/settings/ai"],
  ["/app/@team/settings/mcp/", "#/settings/mcp"],
  ["/app/settings/unknown?x=1", "#/feature/settings%2Funknown"],
  ["/app/forum/topic#post", "#/forum/topic#post"],
  ["/app/wiki/?page=a#top", "#/wiki?page=a#top"],
  ["https://elsewhere.example/app/todos", "#/todos"],
  ["/app/dashboard", "#/feature/dashboard"],
  ["/app/%ZZ", "#/feature/%25ZZ"],
  ["/app/@team", "/app/@team"],
  ["/docs/page", "/docs/page"],
  ["http://", "http://"],
])("%s leads to %s", (path, route) => {
  expect(resolveAppPath(path)).toBe(route);
});

// Here the host counts: the same path on `example.com` opens in a new window. `%6fnly` decodes to
// `only`, and the tab in `on\tly` is dropped when the URL is parsed, so both parts go while `btw`
// and the anchor stay.
test.each([
  ["./notes.md", null],
  ["app/page.tsx", null],
  ["/docs/page", null],
  ["/app/", null],
  ["/a/report", null],
  ["", null],
  ["javascript:alert(1)", null],
  ["file:///etc/passwd", null],
  [`tarn-local://thread/${ID}/more`, null],
  ["http://", null],
  ["#intro", { href: "#intro" }],
  ["#/settings/general", inApp("#/settings/general")],
  ["#/nowhere", null],
  ["https://example.com/app/thread", newWindow("https://example.com/app/thread")],
  ["//example.com", newWindow("https://example.com/")],
  ["mailto:ada@example.com", newWindow("mailto:ada@example.com")],
  [`/a/${ID}`, newWindow(`tarn-local://app/a/${ID}`)],
  [`tarn-local://app/a/${ID}/`, newWindow(`tarn-local://app/a/${ID}/`)],
  [`tarn-local://thread/${ID}?btw=${ID}`, inApp(`#/thread/${ID}?btw=${ID}`)],
  ["/app/forum/topic", inApp("#/forum/topic")],
  // No text may close the person's tabs.
  ["/app/thread/ask?only", inApp("#/new")],
  [`#/thread/${ID}?btw=${ID}&%6fnly=1&on\tly#prompt-1`, inApp(`#/thread/${ID}?btw=${ID}#prompt-1`)],
  ["#/new??only", inApp("#/new")],
])("in a text, %s behaves as %o", (text, link) => {
  expect(resolveMarkdownLink(text)).toEqual(link);
});
