/*
 * Checks how the stages of a turn are told to the reader: how they are grouped, which words a
 * stage or group shows, what became of an implementer's work, and which stages stand open. The
 * `stage` helper builds small stage runs, which go through `groupStages` and then `groupStatus`,
 * or straight to `stageStatus`. Expected texts are compared word for word, so changing the wording
 * of a status breaks these tests.
 */
import { expect, test } from "vitest";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { implementerOutcome } from "./implementer-outcome.ts";
import { createStageExpansion } from "./stage-expansion.ts";
import { groupStages, type StageRun } from "./stage-groups.ts";
import { groupStatus, stageStatus } from "./stage-status.ts";

/**
 * Shared by all tests here, so that no two stages get the same id.
 */
let count = 0;
const stage = (
  botSlug: string,
  status: ConversationRun["status"] = "done",
  artifacts: [string, unknown][] = [],
): StageRun => ({
  id: `${++count}`,
  parentRunId: "turn",
  botSlug,
  status,
  stageArtifacts: artifacts.map(([kind, payload]) => ({ kind, payload, updatedAt: new Date() })),
});
const summary = (payload: unknown): [string, unknown][] => [["code_review.summary", payload]];

test("stages of a kind that follow one another stand behind one line", () => {
  const slugs = ["commit", "code_reviewer", "review_security", "implementer", "implementer", "goal_verifier"];
  const again = ["code_reviewer", "review_security", "code_reviewer"];
  // Seven lines come of ten stages. The second `code_reviewer` after the recording starts a new
  // review, since one review holds a given reviewer once.
  const items = groupStages([...slugs, "browser-recording", ...again].map((slug) => stage(slug)));
  // A lone stage has no `stages` list, so it counts as 1. A review stays a group even with one
  // member, as the last line shows.
  expect(items.map((item) => [item.kind, item.kind === "stage" ? 1 : item.stages.length])).toEqual([
    ["stage", 1],
    ["review", 2],
    ["repeated", 2],
    ["stage", 1],
    ["stage", 1],
    // Two reviews of the same work have findings of their own.
    ["review", 2],
    ["review", 1],
  ]);
});

// The mixed rows fix an order of precedence: running wins over failed, and an unresolved conflict
// wins over cancelled, wherever each stands in the list.
test.each([
  [
    "what is at work hides what failed",
    [stage("implementer", "error"), stage("implementer", "streaming")],
    "1 running",
  ],
  ["a failure", [stage("code_reviewer"), stage("review_security", "error")], "1 failed"],
  [
    "a conflict before what was cancelled",
    [
      stage("implementer", "cancelled"),
      stage("implementer", "done", [
        ["implementer.result", { workerId: "w", elapsedMs: 1, outcome: "conflict-unresolved" }],
      ]),
    ],
    "Needs attention",
  ],
  ["findings", [stage("code_reviewer", "done", summary({ status: "findings", findingCount: 1 }))], "1 finding"],
  ["a clean review", [stage("code_reviewer", "done", summary({ status: "clean" }))], "No findings"],
  ["a summary that is none", [stage("code_reviewer", "done", summary("clean"))], "complete"],
])("a group says %s", (_, stages, text) => {
  const [group] = groupStages(stages);
  // Were the group a plain stage, this would compare `false` with the text and fail, so the row
  // also proves that a group was made.
  expect(group!.kind !== "stage" && groupStatus(group!).text).toBe(text);
});

test("a check says its verdict", () => {
  const answered = (finalMessage: string) => ({ result: { finalMessage } }) as Parameters<typeof stageStatus>[1];
  const check = stage("goal_verifier");
  // The verdict is found on a later line of the message, and its hyphen becomes a space.
  expect(stageStatus(check, answered("STRATEGY: source-verifiable\nVerdict: not-proven\n\nIt fails."))).toMatchObject({
    text: "not proven",
    tone: "attention",
  });
  expect(stageStatus(check, undefined).text).toBe("unchecked");
});

test("work is called committed only when there is a commit: a hook may have refused it", () => {
  // An unknown number of commits is not zero: only a known 0 takes "complete" away.
  const texts = [0, 1, undefined].map((commits) => stageStatus(stage("commit"), undefined, commits).text);
  expect(texts).toEqual(["message written", "complete", "complete"]);
  // It gets a plain one then.
  expect(stageStatus(stage("commit", "error"), undefined, 1)).toEqual({ text: "no message written", tone: "neutral" });
});

test.each([
  [{ outcome: "merged", mergedFiles: ["a"], verification: [true, false] }, "1 file merged · 1 check failed"],
  [{ outcome: "merged", mergedFiles: ["a", "b"], verification: [true] }, "2 files merged · verified"],
  [{ outcome: "merged", mergedFiles: ["a"], alreadyApplied: true }, "changes already present"],
  [{ outcome: "conflict-unresolved" }, "merge conflict unresolved"],
] as const)("what became of an implementer's work: %o", (result, text) => {
  const verification =
    "verification" in result ? result.verification.map((ok) => ({ command: "test", ok })) : undefined;
  // `verification` comes after the spread, so that the built checks replace the booleans.
  const whole = { workerId: "w", elapsedMs: 1, ...result, verification } as Parameters<typeof implementerOutcome>[0];
  expect(implementerOutcome(whole, "done").text).toBe(text);
});

test("a stage that the person closed is not opened again by itself", () => {
  const { autoExpand, isExpanded, toggle } = createStageExpansion();
  autoExpand("a");
  expect(isExpanded("a")).toBe(true);
  toggle("a");
  // The second call must do nothing, because the toggle before it closed the stage by hand.
  autoExpand("a");
  expect(isExpanded("a")).toBe(false);
});
