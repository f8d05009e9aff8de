/*
 * Checks how runs become map pieces, without a browser: the split into prompts and answers, the
 * merging of long maps, errors, produced files, plans and grouped stages. Every call gets fresh
 * excerpts, so no excerpt or piece cached there carries over from an earlier expectation.
 */
import { expect, test } from "vitest";
import { project } from "#shared/events/reducer.ts";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { answeredRun } from "#test/recorded-runs.ts";
import { createExcerpts, minimapItems } from "./minimap-items.ts";

// The prompt selectors call CSS.escape, which Node does not provide. Returning the text as it is
// suffices, because the ids here hold only letters, digits and hyphens.
globalThis.CSS ??= { escape: (text: string) => text } as typeof CSS;

test("prompts and answers are pieces of their own, until there are many of them", () => {
  const runs = Array.from({ length: 12 }, (_, index) => ({
    run: conversationRun({ id: `run-${index}`, prompt: `Prompt ${index}`, status: "done" }),
    runNumber: index + 1,
    state: project(answeredRun(`**Answer** ${index}`, 1_000)),
    stages: [],
    producedCount: 0,
  }));
  const pieces = (count: number) => minimapItems(runs.slice(0, count), createExcerpts());
  // Two pieces for each of 11 turns make 22, which stays under the 24 from which turns are merged.
  expect(pieces(11)).toHaveLength(22);
  expect(pieces(11).slice(0, 2)).toMatchObject([
    { id: "prompt:run-0", excerpt: "Prompt 0" },
    { id: "response:run-0", excerpt: "Answer 0" },
  ]);
  const endedBy = (code: string) => {
    const state = project([{ kind: "error", data: { code, message: "Stopped." } }]);
    return minimapItems([{ ...runs[0]!, state }], createExcerpts()).map(({ kind }) => kind);
  };
  // Neither state holds answer text, so no response piece appears, and a cancelled run gets no
  // error piece either.
  expect([endedBy("LOST"), endedBy("CANCELLED")]).toEqual([["prompt", "error"], ["prompt"]]);
  expect(minimapItems([{ ...runs[0]!, producedCount: 3 }], createExcerpts())).toContainEqual(
    expect.objectContaining({ kind: "attachments", excerpt: "3 files" }),
  );
  const plan = runs[11]!;
  plan.run = { ...plan.run, mode: "planning" };
  // Twelve turns reach 24 pieces and are merged, but a plan is no response: its turn keeps prompt
  // and plan apart.
  expect(pieces(12).filter(({ runId }) => runId === plan.run.id)).toMatchObject([
    { label: "Prompt" },
    { kind: "plan" },
  ]);
  // With no finished planning run left, the last answer is a plain response again and all 12 turns
  // merge.
  plan.run = { ...plan.run, mode: "implementing" };
  expect(pieces(12).map(({ label }) => label)).toEqual(Array(12).fill("Prompt & response"));
});

test("stages of a kind are one piece, whose words tell them apart unless they are a review", () => {
  const run = conversationRun({ id: "run" });
  const stage = (id: string, botSlug: string) =>
    conversationRun({ id, botSlug, parentRunId: "run", prompt: `Do ${id}` });
  const wordsOf = (botSlug: string) => {
    const stages = [stage("a", botSlug), stage("b", botSlug)];
    const pieces = minimapItems([{ run, runNumber: 1, state: undefined, stages, producedCount: 0 }], createExcerpts());
    expect(pieces.at(-1)).toMatchObject({ kind: "stage-group", stageIds: ["a", "b"] });
    return pieces.at(-1)!.rows?.map(({ id, excerpt }) => [id, excerpt]);
  };
  expect(wordsOf("implementer")).toEqual([
    ["stage:a", expect.stringMatching(/: Do a$/)],
    ["stage:b", expect.stringMatching(/: Do b$/)],
  ]);
  expect(wordsOf("review_security")).toBeUndefined();
});
