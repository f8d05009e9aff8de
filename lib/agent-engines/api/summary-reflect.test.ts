/*
 * Checks the shortening of summaries with a made-up model that gives prepared answers, so that a
 * test sees both the text that comes back and the requests that led to it. The values a rewrite
 * has to keep, the budget, the wording of the request and the lists of touched files are tested
 * directly on their own functions.
 */
import { expect, test } from "vitest";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import {
  extractFileOps,
  mergeFileOps,
  parseFileSections,
  renderFileSections,
  stripFileSections,
} from "../summary/file-operations.ts";
import type { RewriteRequest } from "../summary/rewrite-prompt.ts";
import { rewritePrompt } from "../summary/rewrite-prompt.ts";
import { extractAnchors, repairAnchors } from "../summary/summary-anchors.ts";
import { reflectSummary, resolveSummaryBudget } from "./summary-reflect.ts";

/**
 * The filler stands under Done, where no values are collected, so it adds length only. Its 10,000
 * characters alone just meet the default limit of 2,500 tokens, and the rest pushes the text over
 * it.
 */
const long = (constraints: string) =>
  `## Constraints\n${constraints}\n## Progress\n### Done\n- ${"x".repeat(10_000)}\n`;

/** Rewrites a summary whose model gives these answers, and tells what it was asked. */
async function reflect(summary: string, ...answers: string[]) {
  const asked: RewriteRequest[] = [];
  const errors: string[] = [];
  const text = await reflectSummary(summary, {
    async rewrite(request) {
      asked.push(request);
      const answer = answers.shift();
      // Running out of answers stands in for a model that fails.
      if (answer === undefined) throw new Error("Offline.");
      return answer;
    },
    onError: (reason) => errors.push(reason),
  });
  return { text, errors, asked: asked.map(({ level, missing }) => [level, ...(missing ?? [])]) };
}

test("a summary is rewritten only when it is too long, and the first whole rewrite is taken", async () => {
  // A summary right at the limit stays, since only a longer one is rewritten.
  expect((await reflect("x".repeat(10_000))).asked).toEqual([]);
  const short = "## Constraints\n- The port is 8080";
  expect(await reflect(long("- The port is 8080"), short)).toEqual({ text: short, errors: [], asked: [[1]] });
});

test("what a rewrite loses is asked for again, and put back when it stays lost", async () => {
  const empty = "## Constraints\n- (none)\n\n## Next Steps\n- Ship";
  const summary = long("- The port is 8080\n- `npm ci` first\n- Use `tabs`");
  // The first answer loses npm ci only, and the empty second one uses up the other attempt of
  // level 1. Levels 2 and 3 lose all three values in both attempts, which makes six requests. No
  // candidate is complete, so the shortest, the first answer, wins and gets the lost bullet back.
  const { text, asked } = await reflect(summary, "## Constraints\n- 8080, `tabs`", "", empty, empty, empty, empty);
  const all = ["8080", "npm ci", "tabs"];
  expect(asked).toEqual([[1], [1, "npm ci"], [2], [2, ...all], [3], [3, ...all]]);
  expect(text).toBe("## Constraints\n- 8080, `tabs`\n- `npm ci` first\n");
  // The placeholder (none) gives way to the bullets that return.
  expect(repairAnchors(empty, extractAnchors(long("- The port is 8080\n- 8081 is its own")))).toBe(
    "## Constraints\n- The port is 8080\n- 8081 is its own\n\n## Next Steps\n- Ship\n",
  );
  expect(repairAnchors("## Goal\nSell", extractAnchors("### Blocked\n- Wait for v2.1"))).toBe(
    "## Goal\nSell\n\n### Blocked\n- Wait for v2.1\n",
  );
});

test("a failure ends the rewriting, and what there is counts", async () => {
  // It lacks 8080 and is longer than the summary, so it is no candidate, and after the failure
  // nothing is left to return.
  const longer = long("- ".repeat(100));
  expect(await reflect(long("- 8080"), longer)).toEqual({
    text: null,
    errors: ["reflect level 1: Offline."],
    asked: [[1], expect.arrayContaining(["8080"])],
  });
});

test("names, numbers and paths count as values, and prose does not", () => {
  const bullet =
    "- Run `make all` in ./scripts/run.sh (see docs/setup.md), node18 or 3.2.1a, on 100.5 at MAX_RETRIES, 2025-01-03; a 42.";
  // Of the date only 2025 counts, the two-digit 42 does not, and 9999 is left out because it
  // stands under Done.
  const values = extractAnchors(`## Key Decisions\n${bullet}\n### Done\n- 9999`).map(({ value }) => value);
  expect(values).toEqual([
    "make all",
    "./scripts/run.sh",
    "docs/setup.md",
    "node18",
    "3.2.1a",
    "100.5",
    "2025",
    "MAX_RETRIES",
  ]);
});

// In the third row -1 is ignored, and the target of 5000 is cut to the limit of 2,500. In the
// fourth the override beats the variable, and 0.6 of 5,000 would be 3,000, so the usual 1,500
// stays.
test.each([
  [{}, {}, { maxTokens: 2_500, targetTokens: 1_500 }],
  [{}, { TARN_SUMMARY_MAX_TOKENS: "1000.5" }, { maxTokens: 1_000, targetTokens: 600 }],
  [
    {},
    { TARN_SUMMARY_TARGET_TOKENS: "5000", TARN_SUMMARY_MAX_TOKENS: "-1" },
    { maxTokens: 2_500, targetTokens: 2_500 },
  ],
  [{ maxTokens: 5_000 }, { TARN_SUMMARY_MAX_TOKENS: "10" }, { maxTokens: 5_000, targetTokens: 1_500 }],
])("%j in %j is a budget of %j", (override, environment, budget) => {
  expect(resolveSummaryBudget(override, environment)).toEqual(budget);
});

test("the request names the limits and what was lost", () => {
  const prompt = rewritePrompt({
    summary: "x".repeat(400),
    targetTokens: 50,
    maxTokens: 80,
    level: 3,
    missing: ["8080"],
  });
  expect(prompt).toMatch(/about 100 tokens.*about 50 tokens.*more than 80.*4\/10.*exactly as written: "8080"/s);
});

test("the files that runs touched are kept by their latest mention", () => {
  const call = (id: string, name: string, args: object, startedAt: number) =>
    ({ kind: "tool.call", data: { id, name, args, startedAt } }) as TarnEvent;
  // b.ts is read at 1 and written at 3, so it counts as modified. Bash and the Edit without a path
  // add nothing.
  const files = extractFileOps(
    project([
      call("3", "Write", { file_path: "b.ts" }, 3),
      call("1", "Read", { path: "b.ts" }, 1),
      call("2", "Read", { path: " a.ts " }, 2),
      call("4", "Bash", { path: "c.ts" }, 4),
      call("5", "Edit", {}, 5),
    ]),
  );
  expect(files).toEqual({ read: ["a.ts"], modified: ["b.ts"] });
  const summary = `## Goal\nSell${renderFileSections(files)}`;
  expect(summary).toBe("## Goal\nSell\n\n## Modified Files\n- b.ts\n\n## Read Files\n- a.ts");
  expect(parseFileSections(summary)).toEqual(files);
  expect(stripFileSections(`${summary}\n\n## Next Steps\n- Ship`)).toBe("## Goal\nSell\n\n## Next Steps\n- Ship");
  const many = Array.from({ length: 41 }, (_, index) => `${index}.ts`);
  // Of 41 files 1.ts moves to the end as the latest, and 0.ts, now the oldest, falls out, which
  // leaves 40. Reading 9.ts does not take it off the modified ones.
  expect(mergeFileOps({ read: [], modified: many }, { read: ["9.ts"], modified: ["1.ts"] })).toEqual({
    read: [],
    modified: [...many.slice(2), "1.ts"],
  });
  expect(renderFileSections({ read: [], modified: [] })).toBe("");
});
