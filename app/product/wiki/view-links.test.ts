/*
 * Pins how links written in a page become addresses of the app, and how a link to a missing page
 * yields the title and parent of the page to begin. The second test feeds the address made by the
 * rewriting back into `missingName` and `pageToBegin`, so the name must survive that round trip.
 */
import { expect, test } from "vitest";
import { missingName, pageToBegin, rewriteWikiLinksForView } from "./view-links.ts";

/**
 * Two pages share the title "Setup", so that name alone is ambiguous while a full path is not.
 * "Tariffs" is reachable by its alias in any case.
 */
const pages = [
  { path: "guides/setup", title: "Setup", aliases: [] },
  { path: "ops/setup", title: "Setup", aliases: [] },
  { path: "prices", title: "What it costs", aliases: ["Tariffs"] },
];

// Web addresses, a broken percent sequence, images and code stay as written. In the last row the
// backticks do not close the block that tildes opened.
test.for([
  ["[[Setup]]", "[Setup](#ambiguous-wiki-link)"],
  ["[[Refunds|money back]]", "[money back](#broken-wiki-link/Refunds)"],
  ["[[guides/setup#First steps|start here]]", "[start here](/app/wiki?path=guides%2Fsetup&project=p#first-steps)"],
  ["[[#Usage]]", "[Usage](/app/wiki?path=prices&project=p#usage)"],
  ["![[tariffs]]", "[tariffs](/app/wiki?path=prices&project=p)"],
  ["[x](/Guides%2FSetup/#a) [y](guides/none)", "[x](/app/wiki?path=guides%2Fsetup&project=p#a) [y](guides/none)"],
  ["[x](https://a.b) [y](%E0%A4%A) ![z](prices)", "[x](https://a.b) [y](%E0%A4%A) ![z](prices)"],
  ["`a [[Setup]]` [[prices]]", "`a [[Setup]]` [prices](/app/wiki?path=prices&project=p)"],
  ["```sh\nif [[ -f x ]]\n```\n~~~\n[x](prices)\n```\n~~~", "```sh\nif [[ -f x ]]\n```\n~~~\n[x](prices)\n```\n~~~"],
])("%s", ([written, shown]) => {
  expect(rewriteWikiLinksForView(written!, "prices", pages, { project: "p" })).toBe(shown);
});

test.for([
  ["guides/first_steps", "first_steps", "guides"],
  ["Returns :) & refunds", "Returns :) & refunds", "team"],
  ["Guides/Set Up", "Set up", "guides"],
  ["setup", "Setup", null],
  ["Refund policy", "Refund policy", "team"],
])("a link to [[%s]] begins the page %s below %s", ([name, title, parentPath]) => {
  // With no pages given, every name is missing. The greedy group runs to the last parenthesis, so
  // one inside the address, as "Returns :)" may leave, does not cut it short.
  const [, address] = /\((.+)\)$/.exec(rewriteWikiLinksForView(`[[${name}|it]]`, "team/home", []))!;
  expect(pageToBegin(missingName(address!)!, "team/home")).toEqual({ title, parentPath });
});
