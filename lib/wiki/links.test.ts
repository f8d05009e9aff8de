/*
 * Pins down how links are found in Markdown, resolved to pages, assigned to a space and rewritten
 * after a move. The tables run each text through `extractWikiLinks` first, so they cover the
 * scanning as well as the step that follows it. The pages below are shared by the resolving and
 * the rewriting tests; a change to their names affects both.
 */
import { expect, test } from "vitest";
import { wikiPageUrl } from "./addresses.ts";
import { extractWikiLinks, isWikiLinkInScope, resolveWikiLink, rewriteWikiTargets, WikiPageNames } from "./links.ts";

const PROJECT = "0b5c34a6-6a7c-4f0e-9d3f-1f2a3b4c5d6e";
/**
 * The names collide on purpose. `setup` is the title of one page and an alias of another, and the
 * title wins; `Twin` is the title of two, so a link by it stays ambiguous.
 */
const pages = new WikiPageNames([
  { path: "docs/setup", title: "Setup", aliases: ["install", "1.10"] },
  { path: "a", title: "Twin", aliases: ["setup"] },
  { path: "b", title: "Twin", aliases: [] },
]);

// Each text must yield exactly one link, so whatever else looks like one in it has to be skipped.
// In `[[#Here, now!]]` the empty target means the current page, `here`, and the heading loses its
// comma and exclamation mark before the space becomes a hyphen: `here-now`.
test.each([
  ["[[ Docs/Setup # Install Steps | see ]]", { resolvedPath: "docs/setup", anchor: "install-steps", label: "see" }],
  ["![[setup]]", { resolvedPath: "docs/setup", embed: true }],
  ["[[INSTALL]]", { resolvedPath: "docs/setup" }],
  ["[[1.10]]", { resolvedPath: "docs/setup" }],
  ["[[twin]]", { resolvedPath: null, ambiguous: true }],
  ["[[#Here, now!]]", { resolvedPath: "here", anchor: "here-now" }],
  ["[[a#|[[b]]", { raw: "[[b]]", resolvedPath: "b" }],
  ["[[a] [b]]] [[b]]", { raw: "[[b]]" }],
  ["![x](/app/wiki?path=a) [y \\] z](/app/wiki?path=b#top)", { resolvedPath: "b", label: "y ] z", heading: "top" }],
  ["[x](/app/@team/wiki?path=docs%2Fsetup&scope=org)", { resolvedPath: "docs/setup" }],
  ["| [[Setup#Go\\|see]] |", { resolvedPath: "docs/setup", anchor: "go", label: "see" }],
  ["| [[install\\|see]] |", { resolvedPath: "docs/setup", label: "see" }],
  ["[[docs/setup|`npm ci`]] `[[a]]`", { resolvedPath: "docs/setup", label: "`npm ci`" }],
  ["```toml\n[[a]]\n```\n\n    if [[ -f a ]]\n\n- ` [[ `\n\n    [[b]]\n~~~\n[[a]]", { resolvedPath: "b" }],
  ["## The `[[a]]` script\n    if [[ -f a ]]\n\n[[b]]", { resolvedPath: "b" }],
  ["The keys \\` [[b]] `\n- [ and `[[a]]`", { resolvedPath: "b" }],
])("the link in %s", (text, expected) => {
  const links = extractWikiLinks(text);
  expect(links.map((link) => resolveWikiLink(link, "here", pages))).toEqual([expect.objectContaining(expected)]);
});

test.each(["[[a|]]", "[[a#]]", "[x](/app/wiki)", "[x](/app/wiki?scope=org)", "[x](/app/wiki?path=a b)", "[a](a)"])(
  "%s is no link",
  (text) => {
    expect(extractWikiLinks(text)).toEqual([]);
  },
);

// An address that names neither a scope nor a project counts for both spaces. The slug `%E0%A4%A`
// is a malformed escape: decoding fails, gives null and matches no slug, instead of throwing.
test.each([
  ["[x](/app/wiki?path=a)", true, true],
  ["[x](/app/wiki?path=a&scope=org)", true, false],
  [`[x](/app/wiki?path=a&project=${PROJECT})`, false, true],
  ["[x](/app/@team/wiki?path=a)", false, false],
  ["[x](/app/@%E0%A4%A/wiki?path=a)", false, false],
  ["[[a]]", true, true],
])("%s leads into the shared space: %s, into the project's: %s", (text, shared, project) => {
  const [link] = extractWikiLinks(text);
  if (!link) throw new Error("There is no link.");
  expect(isWikiLinkInScope(link, { orgSlug: "", projectId: null })).toBe(shared);
  expect(isWikiLinkInScope(link, { orgSlug: "", projectId: PROJECT })).toBe(project);
});

// The `$&` in text and target shows that replacements are put in literally. `[[Install#First]]`
// called its page by an alias, so that word becomes the label, with an escaped bar in a table row.
// Ambiguous, unknown and out-of-scope links stay as they are, as does code.
test("a rewritten link keeps all but its target, and the other links stay", () => {
  const text = `![[Setup # Install Steps| see $& ]] [[twin]] [[#x]] [[none]] $1
    See [[Install#First]], [[Docs/Setup]] and [[docs/setup]]. Code: \`[[setup]] [x](/app/wiki?path=docs%2Fsetup)\`
    | [[Install]] | [[Setup#Go\\|see]] |
    [a \\] b](/app/wiki?x=1+2&path=docs%2Fsetup&scope=org#top) [c](/app/@team/wiki?path=docs%2Fsetup)`;
  expect(
    rewriteWikiTargets(text, {
      currentPath: "docs/setup",
      pages,
      targets: new Map([["docs/setup", "guides/$&/über"]]),
      scope: { orgSlug: "", projectId: null },
    }),
  ).toBe(`![[guides/$&/über# Install Steps| see $& ]] [[twin]] [[#x]] [[none]] $1
    See [[guides/$&/über#First|Install]], [[guides/$&/über]] and [[guides/$&/über]]. Code: \`[[setup]] [x](/app/wiki?path=docs%2Fsetup)\`
    | [[guides/$&/über\\|Install]] | [[guides/$&/über#Go\\|see]] |
    [a \\] b](/app/wiki?x=1+2&path=guides%2F%24%26%2F%C3%BCber&scope=org#top) [c](/app/@team/wiki?path=docs%2Fsetup)`);
});

test("the address of a page is a link that finds it", () => {
  expect(wikiPageUrl("docs/setup", { kind: "org" })).toBe("/app/wiki?path=docs%2Fsetup&scope=org");
  // The round trip matters here: the encoded path must come back decoded as `target`, while `href`
  // keeps the address as written.
  const address = wikiPageUrl("über/a", { kind: "project", projectId: PROJECT });
  expect(extractWikiLinks(`[x](${address})`)).toMatchObject([{ target: "über/a", href: address }]);
});
