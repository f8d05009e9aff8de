import type { Fields } from "./tool.ts";

const REFUSALS = new Set<unknown>(["invalid", "not_found", "error"]);

/** Fails a call whose answer is a refusal: agents, and what the person sees of the call, take an answer for a success. */
export async function succeeded(answer: Promise<Fields>): Promise<Fields> {
  const { ok, status, message } = await answer;
  if (ok === false || REFUSALS.has(status)) throw new Error(String(message));
  return answer;
}
