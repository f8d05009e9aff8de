import { fieldsOf, recordsOf, textOf } from "../../loose-json.ts";
import type { Turn } from "../driver.ts";

/** What an agent reads first: what was said before in the thread, and the prompt. */
export function openingText({ history, prompt, resume }: Pick<Turn, "history" | "prompt" | "resume">): string {
  const goesOn = resume ? `\n\n${answerText(resume)}` : "";
  if (history.length === 0) return prompt.text + goesOn;
  const said = history.map(({ role, text }) => {
    const speaker = role === "user" ? "person" : "you";
    return `<message from="${speaker}">\n${framed(text)}\n</message>`;
  });
  const before = `What was said before in this thread, oldest first:\n\n${said.join("\n\n")}`;
  return `${before}\n\nThe person's message now:\n\n${prompt.text}${goesOn}`;
}

/** A file that was read, or an answer, must not be able to end its message and speak for the person. */
const framed = (text: string): string => text.replaceAll(/<(?=\/message\s*>|message\s+from\b)/gi, "&lt;");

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
