import { z } from "zod";

/** What terminals take for colours. */
const TERMINAL_CODES = /\u001b\[[\d;]*[A-Za-z]/g;

const providerAnswer = z.object({ error: z.object({ message: z.string().min(1) }) });

/** An error's message as a person reads it: without colours, class names and the envelope of a provider's answer. */
export function failureText(message: string): string {
  const text = message.replace(TERMINAL_CODES, "").trim();
  const answer = text.indexOf("{");
  const told = answer >= 0 ? toldByProvider(text.slice(answer)) : null;
  return (told ?? text).replace(/^(?:[A-Z]\w*)?Error: /, "").trim();
}

function toldByProvider(json: string): string | null {
  try {
    return providerAnswer.parse(JSON.parse(json)).error.message;
  } catch {
    return null; // no answer of a provider, but words with a brace in them
  }
}
