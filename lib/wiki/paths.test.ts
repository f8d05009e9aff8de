/*
 * Checks how written paths and titles become page paths, which inputs are refused with which
 * message, and how pages are placed in their tree.
 */
import { expect, test } from "vitest";
import { isWikiSubtree, normalizeWikiPath, wikiAncestorPaths, wikiPageName, withWikiHierarchy } from "./paths.ts";

// The folder pages/ is dropped only in lower case and only from a name ending in .md. The last two
// rows sit on the limits: 149 + 1 + 150 is 300 characters, and 252 bytes with .md make 255.
test.each([
  ["Pages/Guides/Setup Guide.MD", "pages/guides/setup-guide"],
  ["pages/guides/Setup Guide.md", "guides/setup-guide"],
  ["/pages/x/", "pages/x"],
  ["x.md/", "x"],
  ["Notes.md.md", "notes"],
  ["notes.md/plan -.MD", "notes/plan"],
  ["docs\\Setup Guide", "docs/setup-guide"],
  ["Über Uns", "über-uns"],
  ["STRAẞE/Ŀ/ﬁn/ΟΔΟΣ/µ/ſ/ΐ/ŉ", "strasse/ŀ/fin/οδος/μ/s/ΐ/ʼn"],
  [" - Notes -/ a - b ", "notes/a---b"],
  [`${"a".repeat(149)}/${"b".repeat(150)}`, `${"a".repeat(149)}/${"b".repeat(150)}`],
  ["a".repeat(252), "a".repeat(252)],
])("%j is the page %s", (written, path) => {
  expect(normalizeWikiPath(written)).toBe(path);
  // A finished path must come out unchanged, or a page would move when its path is normalized
  // again.
  expect(normalizeWikiPath(path)).toBe(path);
});

test.each(["", " / ", "a..b", "a+b", "a\0b", ".git/notes", "docs/.GIT", ".git./notes"])(
  "%j is no path of a page",
  (written) => {
    expect(() => normalizeWikiPath(written)).toThrow("Invalid wiki page path");
  },
);

test.each(["a//b", "a/-/b", "a/_", `${"a".repeat(150)}/${"b".repeat(150)}`, "a".repeat(253), "ü".repeat(127)])(
  "%j names no page",
  (written) => {
    expect(() => normalizeWikiPath(written)).toThrow(
      "Use a page name in each path segment, up to 300 characters in total.",
    );
  },
);

test.each([
  ["What's new? (2027)", "what-s-new-2027"],
  ["Deploy / Rollback", "deploy-rollback"],
  ["🚀 C++ … wait...", "c-wait"],
  ["Cafe\u0301", "café"],
  ["हिन्दी", "हिन्दी"],
  ["x".repeat(400), "x".repeat(80)],
  ["???", null],
])("a page with the title %j is called %s", (title, name) => {
  expect(wikiPageName(title)).toBe(name);
});

test("pages know their place among others", () => {
  expect(withWikiHierarchy([{ path: "a" }, { path: "a/b" }, { path: "a/c" }])).toEqual([
    { path: "a", parentPath: null, childCount: 2 },
    { path: "a/b", parentPath: "a", childCount: 0 },
    { path: "a/c", parentPath: "a", childCount: 0 },
  ]);
  expect(wikiAncestorPaths("a/b/c")).toEqual(["a", "a/b"]);
  // The slash counts: ab merely begins like a.
  expect([isWikiSubtree("a/b", "a"), isWikiSubtree("ab", "a")]).toEqual([true, false]);
});
