import { z } from "zod";
import type { QuestionAsk, QuestionChoice } from "#shared/events/asks.ts";
import { splitNumberedQuestions } from "./numbered-questions.ts";

export const MAX_ANSWER = 32_000;

/** One of the things that an agent wants to know at once. */
export type FormQuestion = {
  text: string;
  header?: string | undefined;
  choices: readonly QuestionChoice[];
  multiple: boolean;
};

export type QuestionForm = { before: string; questions: readonly FormQuestion[]; after: string };

/** What the person chose, and wrote, for one question. */
export const questionReplySchema = z.object({ chosen: z.array(z.string()).readonly(), note: z.string() });
export type QuestionReply = z.infer<typeof questionReplySchema>;
export const NO_REPLY: QuestionReply = { chosen: [], note: "" };

/** How an agent's question is laid out: each of its questions with a place of its own for the answer. */
export function questionForm({ prompt, intro = "", options = [], questions = [] }: QuestionAsk): QuestionForm {
  if (questions.length > 0) {
    const laidOut = questions.map(({ question, header, options: choices = [], multiSelect = false }) => ({
      text: question,
      header,
      choices,
      multiple: multiSelect,
    }));
    return { before: intro, questions: laidOut, after: "" };
  }
  const numbered = options.length === 0 ? splitNumberedQuestions(prompt) : null;
  if (numbered) {
    const asked = numbered.questions.map((text) => ({
      text: text.replace(/^\s*\d+[.)]\s+/, ""),
      choices: [],
      multiple: false,
    }));
    return { before: intro || numbered.before, questions: asked, after: numbered.after };
  }
  const choices = options.map((label) => ({ label }));
  return { before: intro, questions: [{ text: prompt, choices, multiple: false }], after: "" };
}

/** The replies as one text for the agent. Of several, each stands under its question. */
export function answerText(questions: readonly FormQuestion[], replies: readonly QuestionReply[]): string {
  const answers = questions.map((_, index) => {
    const { chosen, note } = replies[index] ?? NO_REPLY;
    return [chosen.join(", "), note.trim()].filter(Boolean).join("\n");
  });
  if (questions.length === 1) return answers[0]!;
  return answers
    .flatMap((answer, index) => (answer ? [`${index + 1}. ${questions[index]!.text.trim()}\n${answer}`] : []))
    .join("\n\n");
}
