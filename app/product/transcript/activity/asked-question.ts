import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { askUserQuestions, toolCallHeadline } from "../tools/tool-headline.ts";

/** Of a saved secret the agent reads how to treat it. That it is saved is all that the person wants to know. */
const RECEIPT = /^\w+ saved to the [\w-]+ sandbox environment\.(?= .* Never print or read back the value\.$)/;

/** What an agent asked the person with a call, and what came back. */
export function askedQuestion(invocation: ToolInvocation): { questions: string[]; answer: string; receipt: boolean } {
  const { call, result } = invocation;
  const asked = askUserQuestions(call.args).map(({ question }) => question);
  const { prompt } = call.args;
  const isTold = typeof prompt === "string" && prompt.trim() !== "" && !asked.includes(prompt);
  const questions = isTold ? [prompt, ...asked] : asked.length > 0 ? asked : [toolCallHeadline(invocation)];
  // What a failed call says are the program's words, and not the person's.
  const said = result?.ok && typeof result.result === "string" ? result.result : "";
  const receipt = RECEIPT.exec(said)?.[0];
  return { questions, answer: receipt ?? said, receipt: receipt !== undefined };
}
