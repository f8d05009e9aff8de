/*
 * Tests both ends of a summary: how `parseSummary` reads an answer that strays from the template,
 * and how `summaryPrompt` words its request with and without an earlier summary in the slice.
 */
import { expect, test } from "vitest";
import { SUMMARY_PREFIX } from "#lib/ai-models/history-compression.ts";
import { parseSummary } from "./parse-summary.ts";
import { SUMMARY_TEMPLATE, summaryPrompt } from "./summary-prompt.ts";

/**
 * Each oddity has its trace in the expected result: the code fence vanishes, Constraints counts at
 * the wrong heading level, a repeated heading adds nothing, "(none)" gives an empty list in either
 * case, and a level-four heading stays as content.
 */
const filled = `\`\`\`markdown
## Goal
Ship it.
### Constraints
- Port 8080
* Node 24
without a bullet
## Constraints
- too late
## Progress
### Done
- (none)
### In Progress
(None)
#### a remark
## Next Steps
- Test
\`\`\``;

test("a summary is read whatever its model did to the template", () => {
  expect(parseSummary(filled)).toEqual({
    goal: "Ship it.",
    constraints: ["Port 8080", "Node 24", "without a bullet"],
    progress: { done: [], inProgress: ["#### a remark"], blocked: [] },
    keyDecisions: [],
    workingPatterns: [],
    failedApproaches: [],
    nextSteps: ["Test"],
    relevantFiles: [],
  });
  // Empty input gives empty fields, not an error.
  expect(parseSummary("")).toMatchObject({ goal: "", constraints: [] });
});

test("a summary is to be carried over wherever it stands in the slice", () => {
  const message = { role: "user" as const, text: "Hello" };
  const prompt = summaryPrompt({ slice: [message, { role: "assistant", text: "Hi" }], targetTokens: 1234 });
  expect(prompt).toContain("1234");
  expect(prompt.endsWith(`${SUMMARY_TEMPLATE}\n\n--- conversation slice ---\nUSER: Hello\n\nASSISTANT: Hi`)).toBe(true);
  expect(prompt).not.toContain("previous summary");
  const summary = { ...message, text: `${SUMMARY_PREFIX}## Goal` };
  // The notes of a fresh context window stand before it.
  expect(summaryPrompt({ slice: [message, summary], targetTokens: 1 })).toMatch(
    /^The slice holds the previous summary/,
  );
});
