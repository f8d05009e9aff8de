/*
 * Checks the rules for an artifact's paths, sizes and content types. Each table names the refusal
 * that is expected, or null where the input is fine, and compares only a part of the message. The
 * order of the checks matters, because the first reason found is the one returned.
 */
import { expect, test } from "vitest";
import { canonicalArtifactContentType, validateArtifactFiles, validateArtifactPath } from "./file-rules.ts";

/**
 * Written out instead of imported, so that a change of the limit shows up here.
 */
const MOST = 5_242_880;
const file = (path: string, content = "", more: object = {}) => ({
  path,
  content,
  contentType: canonicalArtifactContentType(path),
  ...more,
});

// The path of 508 letters and `.css` has exactly 512 characters, so it passes the length check and
// is refused only by the last one. In `release.2/README` the last dot is the folder's, which makes
// `.2/readme` the extension.
test.each([
  ["index.html", null],
  ["img/logo.PNG", null],
  ["release.2/index.html", null],
  ["README", null],
  ["a".repeat(508) + ".css", "Unsupported file path: "],
  ["", "Path must be 1-512 characters, got 0"],
  ["a".repeat(513), "Path must be 1-512 characters, got 513"],
  ["a/../b.html", "Path cannot contain '..': a/../b.html"],
  ["/index.html", "Path must be relative: /index.html"],
  ["C:index.html", "Path must be relative: C:index.html"],
  ["notes.MD", "Disallowed file extension: .md. Allowed: .html, .htm, .css, "],
  ["release.2/README", "Disallowed file extension: .2/readme."],
  ["./index.html", "Unsupported file path: ./index.html"],
  [".git/a.txt", "Unsupported file path: .git/a.txt"],
])("the path %j", (path, refusal) => {
  expect(validateArtifactPath(path)).toEqual(refusal && expect.stringContaining(refusal));
});

// The size counts bytes, not characters: `é` takes two in UTF-8, so half of `MOST` fills the limit
// and one more dot exceeds it. The two spellings of `É.css` differ in case and in Unicode
// composition, yet count as one path.
test.each([
  ["as large as may be", [file("index.html", "é".repeat(MOST / 2))], null],
  ["too large", [file("index.html", `${"é".repeat(MOST / 2)}.`)], `is too large (${MOST + 1} bytes, max ${MOST})`],
  ["twice there", [file("index.html"), file("a.css"), file("a.css")], 'Duplicate path "a.css"'],
  ["one on a Mac", [file("index.html"), file("É.css"), file("e\u0301.css")], 'Duplicate path "e\u0301.css"'],
  [
    "of no known type",
    [file("README", "", { contentType: "Text/X" })],
    'Unsupported content type "Text/X" for "README"',
  ],
  ["of an own type", [file("index.html"), file("README", "", { contentType: "text/plain" })], null],
  ["without the entry", [file("Index.html")], 'Entry path "index.html" not found in provided files'],
  ["outside", [file("/a.css")], 'Invalid path "/a.css": Path must be relative: /a.css'],
])("files %s", (_, files, refusal) => {
  expect(validateArtifactFiles(files, "index.html")).toEqual(refusal && expect.stringContaining(refusal));
});

test("an extension wins over the type that an agent names", () => {
  expect(canonicalArtifactContentType("a.png", "text/plain")).toBe("image/png");
  // Without an extension the supplied type stands, trimmed and in lower case.
  expect(canonicalArtifactContentType("README", " Text/Plain ")).toBe("text/plain");
});
