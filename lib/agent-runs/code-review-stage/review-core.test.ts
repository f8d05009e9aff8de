/*
 * Follows findings from the reviewers' answers to the prompt that asks for repairs. Answers are
 * built as fenced JSON, parsed, merged into one text, and that text is then read back or put into
 * the prompt of a fix. The tests thus hold the written form and its readers together: a change to
 * headings or criteria lines in one of them shows here.
 */
import { expect, test } from "vitest";
import { parseFindings } from "#shared/review/findings.ts";
import { chosenFindings, reviewFindings } from "#shared/review/review-text.ts";
import { MAX_FINDINGS_CHARS } from "./fit-findings.ts";
import { buildReviewFixPrompt } from "./fix-prompt.ts";
import { mergeReviews } from "./review-core.ts";

const answer = (...entries: object[]) => `\`\`\`tarn-findings\n${JSON.stringify(entries)}\n\`\`\``;
/**
 * More fields come last, so they can replace the body.
 */
const finding = (title: string, priority: string, more: object = {}) => ({ title, priority, body: "Why.", ...more });
const repair = { invariant: "sums match", siblingCases: ["refunds", "gift cards"], acceptanceCheck: "run the tests" };

test("what reviewers agree on is one finding, the worst come first, and only a few small ones stay", () => {
  const shared = finding("Lost tax", "P1", { file: "tax.ts", line: 3, repair });
  const nits = Array.from({ length: 7 }, (_, index) => finding(`Nit ${index}`, "P2"));
  // Eleven reports come in. The shared one counts once, which leaves ten, and two of the seven
  // nits go beyond the cap of five, so eight stay.
  const { status, text, findingCount } = mergeReviews([
    ...parseFindings("Correctness", answer(...nits, finding("A race", "P1"), shared)),
    ...parseFindings("Tests", answer(shared, finding("Open door", "P0"))),
  ]);
  expect([status, findingCount]).toEqual(["findings", 8]);
  // "Lost tax" stands before "A race", the other major one, because agreement counts before the
  // title.
  expect(text.split("\n### F3")[0]).toBe(`STATUS: findings

Deep review found 8 findings — 1 blocker, 2 major, 5 minor. (+2 lower-priority nits omitted)

### F1: Open door  [BLOCKER · confidence: low]
BLOCKER
Why.

### F2: Lost tax  [MAJOR · confidence: medium · agreed by Correctness, Tests]
tax.ts:3 MAJOR
Why.

Invariant: sums match
Sibling cases: refunds; gift cards
Acceptance check: run the tests
`);
  expect(reviewFindings(text).slice(0, 2)).toEqual([
    { title: "Open door", severity: "blocker", agreedBy: [], location: null, body: "Why." },
    {
      title: "Lost tax",
      severity: "major",
      agreedBy: ["Correctness", "Tests"],
      location: "tax.ts:3",
      body: "Why.",
      repair,
    },
  ]);
  expect(reviewFindings(text)).toHaveLength(8);
  // The indexes count from 0 and are given out of order, yet the findings come back in the order
  // of the text.
  expect(chosenFindings(text, [7, 0])).toMatch(/^### F1: Open door[\s\S]+?Why\.\n\n### F8: Nit 4[^#]+$/);
  expect(mergeReviews([])).toMatchObject({ status: "clean", findingCount: 0 });
});

// Both bodies have 2,500 characters. The second has no space to cut at, so it is cut at the limit
// itself.
test.each([
  ["words", "word ".repeat(500), /word … \[body trimmed\]$/],
  ["one long word", "x".repeat(2_500), /x … \[body trimmed\]$/],
])("a long explanation is cut to 2,000 characters: %s", (_, body, end) => {
  const { text } = mergeReviews(parseFindings("Tests", answer(finding("Long", "P1", { body }))));
  const told = text.split("confidence: low]\n")[1]!;
  expect(told).toMatch(end);
  expect(told.length).toBeLessThanOrEqual(2_000);
  expect(told.length).toBeGreaterThan(1_900);
});

test.each([20, 200])(
  "the prompt of a fix names as many of %i long findings as fit, with what repairs them",
  (count) => {
    // They are major because minor ones would be capped at five. Those with an odd index have
    // criteria, 10 of 20.
    const entries = Array.from({ length: count }, (_, index) =>
      finding(`Fault ${index}`, "P1", { body: "word ".repeat(390), ...(index % 2 && { repair }) }),
    );
    const { text } = mergeReviews(parseFindings("Tests", answer(...entries)));
    const prompt = buildReviewFixPrompt(text);
    expect(prompt).toMatch(/^Fix what the review found\n/);
    expect(prompt.length).toBeLessThan(MAX_FINDINGS_CHARS + 2_000);
    const headings = prompt.match(/^### F\d+: Fault/gm)!.length;
    // Twenty findings keep their headings and criteria while their bodies shrink. For 200 a
    // minimum of 160 characters each would need 32,000, more than the budget, so the text is cut
    // at its end instead.
    if (count === 20) {
      expect(headings).toBe(20);
      expect(prompt.match(/^Acceptance check: run the tests$/gm)).toHaveLength(10);
    } else expect(prompt).toContain("[findings truncated");
  },
);
