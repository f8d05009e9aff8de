import { fieldsOf, recordsOf, textOf } from "../../loose-json.ts";
import type { ContextMessage } from "../../run-payload.ts";
import type { Turn } from "../driver.ts";

/** What an agent reads first. */
export type Opening = {
  /**
   * The thread's earlier runs, a text for each. Later runs open with the same texts, so that their provider need not read
   * them again.
   */
  earlier: string[];
  /** The prompt, with what else is new to the agent or may soon be different. */
  now: string;
};

type OpeningTurn = Pick<Turn, "runId" | "history" | "promptCacheKey" | "prompt" | "resume">;

/** Claude Code begins its instructions with a mark that it makes of the first 21 characters here: those stay the same. */
const PROMPT = "The person's message now:";
const HISTORY = "The person's message now stands at the end. Before it is what was said in this thread, oldest first:";

export function openingOf({ runId, history, promptCacheKey, prompt, resume }: OpeningTurn): Opening {
  const last = history.findLastIndex((message) => message.runId && message.runId !== runId);
  const runs = [...Map.groupBy(history.slice(0, last + 1), (message) => message.runId).values()];
  const earlier = runs.map((messages) => messages.map(framed).join("\n\n"));
  const others = history.slice(last + 1).map(framed);
  if (earlier.length > 0) earlier[0] = `${HISTORY}\n\n${earlier[0]}`;
  else if (others.length > 0) others.unshift(HISTORY);
  const goesOn = resume ? [answerText(resume)] : [];
  // What a sub-agent is told comes from no person, and nothing follows on it.
  const isThreads = history.length > 0 || promptCacheKey !== undefined;
  const asked = isThreads ? `${PROMPT}\n\n${prompt.text}` : prompt.text;
  return { earlier, now: [...others, asked, ...goesOn].join("\n\n") };
}

function framed({ role, text }: ContextMessage): string {
  return `<message from="${role === "user" ? "person" : "you"}">\n${escaped(text)}\n</message>`;
}

/** A file that was read, or an answer, must not be able to end its message and speak for the person. */
const escaped = (text: string): string => text.replaceAll(/<(?=\/message\s*>|message\s+from\b)/gi, "&lt;");

/** With what an agent goes on that was stopped while the person thought about its question. */
export function answerText({ messages, toolResult }: NonNullable<Turn["resume"]>): string {
  const notes = messages.flatMap((message) => {
    const { role, content } = fieldsOf(message);
    return role === "user" ? (textOf(content) ?? []) : [];
  });
  const calls = messages.flatMap((message) => recordsOf(fieldsOf(message)["content"]));
  const call = calls.findLast(({ type }) => type === "tool-call");
  const question = textOf(fieldsOf(call?.["input"])["prompt"]) ?? "";
  return [
    "You were paused while the person thought about your question, so its call looks broken off.",
    `You asked: ${question}`,
    `The person answered: ${toolResult?.answer ?? ""}`,
    ...notes,
    "Go on with your work.",
  ].join("\n\n");
}
