import { z } from "zod";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { readRunInput } from "../../conversation/composer/drafts/run-input.ts";
import { answerText, questionForm, questionReplySchema } from "./question-form.ts";

/** What the person has chosen and noted so far in the form of a question. */
export function repliesInForm(runId: string, question: QuestionAsk): string {
  const replies = readRunInput({ runId, about: question.token }, z.array(questionReplySchema));
  return replies ? answerText(questionForm(question).questions, replies) : "";
}
