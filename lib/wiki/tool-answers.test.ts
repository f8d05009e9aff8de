/*
 * Builds an answer from a page that is too large in its text, children and backlinks alike, and
 * checks that it stays within the size limit.
 */
import { expect, test } from "vitest";
import type { WikiRead } from "#ipc/wiki.ts";
import { wikiReadToolResult } from "./tool-answers.ts";

test("a model takes in a page at once, however much stands around it", () => {
  const summary = (index: number) => ({ path: `a/${index}`, title: `Page ${index}`, excerpt: "x".repeat(280) });
  const many = Array.from({ length: 1_000 }, (_, index) => summary(index));
  const page = { ...summary(0), outgoing_links: many.slice(0, 5), broken_links: [] };
  const read = { page, space: {}, markdown: "line\n".repeat(9_000), ancestors: [], children: many, backlinks: many };
  const answer = wikiReadToolResult(read as unknown as WikiRead, { kind: "org" }, {});
  expect(JSON.stringify(answer).length).toBeLessThan(45_000);
  // The five links fit and stay whole. For the cut lists, the entries kept and those counted in
  // leftOut must add up to 1,000.
  expect(answer).toMatchObject({
    links: { length: 5 },
    leftOut: { backlinks: 1_000 - answer.backlinks.length, children: 1_000 - answer.children.length },
  });
  expect(answer.children.length).toBeGreaterThan(5);
});
