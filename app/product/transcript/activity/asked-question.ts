import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { askUserQuestions, toolCallHeadline } from "../tools/tool-headline.ts";

/** Of a saved secret the agent reads how to treat it. That it is saved is all that the person wants to know. */
const RECEIPT = /^\w+ saved to the [\w-]+ sandbox environment\.(?= .* Never print or read back the value\.$)/;

/** One of the agent's questions, with what the person said to it, or to all up to there. */
export type Exchange = { question: string; answer: string };

/** What an agent asked the person with a call, and what came back. */
export function askedQuestion(invocation: ToolInvocation): { exchanges: Exchange[]; receipt: boolean } {
  const { call, result } = invocation;
  const asked = askUserQuestions(call.args).map(({ question }) => question);
  const { prompt } = call.args;
  // What a failed call says are the program's words, and not the person's.
  const said = result?.ok && typeof result.result === "string" ? result.result : "";
  const receipt = RECEIPT.exec(said)?.[0];
  const isTold = typeof prompt === "string" && prompt.trim() !== "" && !asked.includes(prompt);
  const before = isTold ? [{ question: prompt, answer: "" }] : [];
  const answers = answersTo(asked, said);
  if (answers) {
    const exchanges = asked.map((question, index) => ({ question, answer: answers[index]! }));
    return { exchanges: [...before, ...exchanges], receipt: false };
  }
  const questions = isTold || asked.length > 0 ? asked : [toolCallHeadline(invocation)];
  const exchanges = [...before, ...questions.map((question) => ({ question, answer: "" }))];
  exchanges.at(-1)!.answer = receipt ?? said;
  return { exchanges, receipt: receipt !== undefined };
}

/** The answers to several questions, when each stands in the text under its own. */
function answersTo(questions: readonly string[], said: string): string[] | null {
  const text = `\n\n${said}`;
  const found = questions
    .map((question, index) => ({ index, head: `\n\n${index + 1}. ${question.trim()}\n` }))
    .map((place) => ({ ...place, at: text.indexOf(place.head) }))
    .filter(({ at }) => at !== -1);
  if (questions.length < 2 || found[0]?.at !== 0) return null;
  const answers = questions.map(() => "");
  for (const [place, { index, head, at }] of found.entries())
    answers[index] = text.slice(at + head.length, found[place + 1]?.at);
  return answers;
}
