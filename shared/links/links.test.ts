/*
 * Pins which addresses count as the window app's own, which of those name an artifact, and which
 * links may leave the application. The artifact check builds on the origin check, so a foreign
 * host yields null before its path is read.
 */
import { expect, test } from "vitest";
import { isRendererOrigin } from "./app-origin.ts";
import { artifactViewerSlug } from "./artifact-viewer.ts";
import { isAllowedExternalUrl } from "./external-link.ts";

const ID = "9b2f6a10-0000-4000-8000-00000000000a";

test.each([
  ["tarn-local://app/index.html#/new", true],
  ["tarn-local://app", true],
  ["tarn-local://thread/x", false],
  ["tarn-local://app.example/index.html", false],
  ["tarn-local://app:1/index.html", false],
  ["https://app/index.html", false],
  ["app", false],
])("%s belongs to the window app: %s", (url, belongs) => {
  expect(isRendererOrigin(url)).toBe(belongs);
});

// Query and hash are not part of the pathname, so they don't disturb the match, while a further
// segment such as main.js does.
test.each([
  [`tarn-local://app/a/${ID.toUpperCase()}`, ID],
  [`tarn-local://app/a/${ID}/?version=2#top`, ID],
  [`tarn-local://app/a/${ID}/main.js`, null],
  [`tarn-local://thread/a/${ID}`, null],
  ["tarn-local://app/a/report", null],
  ["a report", null],
])("%s shows the artifact %s", (url, slug) => {
  expect(artifactViewerSlug(url)).toBe(slug);
});

// URL parsing lowers the scheme, hence the mixed case passes; "example.com" has none and can't be
// parsed.
test.each([
  ["https://example.com", true],
  ["HTTP://example.com", true],
  ["MailTo:someone@example.com", true],
  ["file:///etc/passwd", false],
  ["javascript:alert(1)", false],
  ["example.com", false],
])("%s may leave the application: %s", (link, allowed) => {
  expect(isAllowedExternalUrl(link)).toBe(allowed);
});
