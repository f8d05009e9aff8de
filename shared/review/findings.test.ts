/*
 * Checks how a reviewer's answer becomes findings and a status. A readable list in the last fence
 * decides both; otherwise the status line, headings and prose are searched. Entries are cleaned
 * field by field on the way, and repair criteria can come from an entry's own field or from lines
 * in its body.
 */
import { expect, test } from "vitest";
import { coerceEntry, parseFindings, parseFindingsFenceJson, parseReviewerStatus } from "./findings.ts";

const criteria = "Invariant: sums match\n- **Sibling cases:** refunds; gift cards\n* Acceptance check: run the tests";
const repair = { invariant: "sums match", siblingCases: ["refunds", "gift cards"], acceptanceCheck: "run the tests" };

test.each([
  [
    { title: " A ", priority: "p2 ", confidence: "0.85", line: 12, lineEnd: 10 },
    { title: "A", body: "", priority: "P2", confidence: 0.85, lineStart: 12 },
  ],
  [
    { title: "A", priority: "P5", confidence: 1.2, file: " ", lineStart: "3", lineEnd: 7 },
    { title: "A", body: "", priority: "P1", lineStart: 3, lineEnd: 7 },
  ],
  [
    { title: "A", body: criteria, repair: { ...repair, siblingCases: [" "] } },
    { title: "A", body: criteria, priority: "P1", repair },
  ],
  [
    { title: "A", body: "Invariant: a\nSibling cases: b" },
    { title: "A", body: "Invariant: a\nSibling cases: b", priority: "P1" },
  ],
  [{ title: " " }, null],
  ["A", null],
])("%o is read as %o", (entry, finding) => {
  expect(coerceEntry(entry)).toEqual(finding);
});

const fence = (content: string) => `\`\`\`tarn-findings\n${content}\n\`\`\``;

test("the last list of an answer counts, whatever the prose says", () => {
  // The empty last list outweighs both the older list and the status line that says "findings".
  const answer = `STATUS: findings\n### Bad\n${fence('[{"title": "Old"}]')}\n${fence("[]")}`;
  expect(parseFindings("Tests", answer)).toEqual([]);
  expect(parseReviewerStatus(answer)).toBe("clean");
  expect(parseFindingsFenceJson('{"title": "A"}')).toBeNull();
});

// Back-ticks close the fence only when nothing but blanks follows them on their line. Quoted ones
// are followed by more JSON, since line breaks inside a string are escaped.
test.each([
  ["on one line", fence(JSON.stringify([{ title: "Use ```ts fences", body: "```ts\nsum()\n```" }]))],
  ["on several", fence(JSON.stringify([{ title: "Use ```ts fences", body: "```" }], null, 2))],
  ["that the fence ends", '```tarn-findings\n[{"title": "Use ```ts fences"}]```\n'],
])("a finding may quote code: %s", (_, answer) => {
  expect(parseFindings("Tests", `Before\n${answer}\nAfter`).map(({ title }) => title)).toEqual(["Use ```ts fences"]);
});

// The criteria lines are taken out of the middle of the body and written once, at the end of the
// block.
test("a listed finding is written out under a heading", () => {
  const [finding] = parseFindings(
    "Tests",
    fence(JSON.stringify([{ title: "A", body: `Why.\n${criteria}\nSo what.`, priority: "P0", file: "a.ts", line: 3 }])),
  );
  expect(finding).toMatchObject({ severity: "blocker", file: "a.ts", line: 3, foundBy: ["Tests"], repair });
  expect(finding!.block).toBe(
    "### A\na.ts:3 BLOCKER\nWhy.\nSo what.\nInvariant: sums match\nSibling cases: refunds; gift cards\nAcceptance check: run the tests",
  );
});

// Neither list can be read: one is no JSON, the other has no entry with a title. Both yield null
// rather than an empty list, which would mean "clean".
test.each(["not json", '[{"name": "Wrong sum"}]'])("instead of the list %s the prose tells the findings", (list) => {
  const answer = `\nSTATUS: findings\n\nIntro\n### F1: Wrong sum\nIn \`src/sum.ts:12\`, minor. Category: Money\n### \n${fence(list)}`;
  expect(parseReviewerStatus(answer)).toBe("findings");
  const found = parseFindings("Tests", answer);
  expect(found.map(({ title, file, line, severity, category }) => [title, file, line, severity, category])).toEqual([
    ["Wrong sum", "src/sum.ts", 12, "minor", "money"],
    ["finding", null, null, "major", null],
  ]);
  expect(parseFindings("Tests", "STATUS: clean")).toEqual([]);
  // Without any heading, the whole prose is one finding, titled by its first line.
  expect(parseFindings("Tests", "All bad")[0]).toMatchObject({ title: "All bad" });
  const statuses = ["status: CLEAN", "### Wrong sum", "No findings."].map(parseReviewerStatus);
  expect(statuses).toEqual(["clean", "findings", null]);
});
