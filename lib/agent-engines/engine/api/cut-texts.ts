import type { ModelMessage } from "ai";
import type { Turn } from "../driver.ts";

/** A shorter rest of a text says nothing, so that a conversation which needs it does not fit at all. */
const LEAST_SIZE = 1_000;

/** The room that a text takes in a request. */
const sizeOf = (text: string) => JSON.stringify(text).length;

/** Cuts the longest texts of a conversation, all to the same size, until it is shorter by so many characters. */
export async function cutTexts(messages: ModelMessage[], excess: number, results: Turn["results"]): Promise<void> {
  const texts = new Set<string>();
  for (const message of messages)
    mapTexts(message, (text) => {
      texts.add(text);
      return text;
    });
  const most = Math.max(LEAST_SIZE, sizeAfterCut([...texts].map(sizeOf), excess));
  const cut = new Map<string, string>();
  for (const text of texts) cut.set(text, await results.shorten(text, { most, sizeOf }));
  messages.splice(0, messages.length, ...messages.map((message) => mapTexts(message, (text) => cut.get(text)!)));
}

function sizeAfterCut(sizes: number[], excess: number): number {
  const longestFirst = sizes.sort((a, b) => b - a);
  let left = excess;
  for (const [index, size] of longestFirst.entries()) {
    const toNext = (size - (longestFirst[index + 1] ?? 0)) * (index + 1);
    if (toNext >= left) return Math.floor(size - left / (index + 1));
    left -= toNext;
  }
  return 0;
}

/** What was said, and what tools gave. The arguments of a call must stay whole. */
function mapTexts(message: ModelMessage, change: (text: string) => string): ModelMessage {
  const { content } = message;
  if (typeof content === "string") return { ...message, content: change(content) } as ModelMessage;
  const parts = content.map((part) => {
    if (part.type === "text") return { ...part, text: change(part.text) };
    if (part.type !== "tool-result") return part;
    const { output } = part;
    const isText = output.type === "text" || output.type === "error-text";
    return isText ? { ...part, output: { ...output, value: change(output.value) } } : part;
  });
  return { ...message, content: parts } as ModelMessage;
}
