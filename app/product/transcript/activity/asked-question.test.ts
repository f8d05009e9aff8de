/*
 * Checks that what `answerText` writes for several questions is read back by `askedQuestion` as
 * one answer for each, and that free text lands whole at the last question.
 */
import { expect, test } from "vitest";
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { answerText } from "../question/question-form.ts";
import { askedQuestion } from "./asked-question.ts";

/**
 * The first question holds a blank line itself, which must not be taken for the start of the next
 * one.
 */
const questions = ["Which hats?\n\nFelt is warm.", "Which `<select>`?", "And when?"];

function exchangesOf(result: string) {
  const args = { prompt: "Three things", questions: questions.map((question) => ({ question })) };
  const call = { id: "1", name: "AskUser", args, startedAt: 0 };
  return askedQuestion({ call, result: { ok: true, result } } as unknown as ToolInvocation).exchanges.map(
    ({ question, answer }) => [question, answer],
  );
}

test("each of several answers stands at its question, and another text after all of them", () => {
  const form = questions.map((text) => ({ text, choices: [], multiple: false }));
  const replies = [
    { chosen: ["Felt", "Silk"], note: "Both.\n\nReally." },
    { chosen: [], note: "" },
    { chosen: [], note: "Now" },
  ];
  // The prompt is not among the questions, so it leads as an exchange without an answer.
  expect(exchangesOf(answerText(form, replies))).toEqual([
    ["Three things", ""],
    [questions[0], "Felt, Silk\nBoth.\n\nReally."],
    [questions[1], ""],
    [questions[2], "Now"],
  ]);
  // No numbered question stands in this text, so it cannot be divided.
  expect(exchangesOf("Do as you like.").at(-1)).toEqual([questions[2], "Do as you like."]);
});
