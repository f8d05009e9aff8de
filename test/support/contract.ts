import { expect } from "vitest";
import type { OperationEntry } from "#ipc/envelope.ts";

/** The request as the operation's handler gets it, or the words of the first rule that it breaks. */
export function received(entry: OperationEntry | undefined, request: unknown): unknown {
  const result = entry?.request.safeParse(request);
  return result?.success ? result.data : result?.error.issues[0]?.message;
}

/** Stands for a refusal whose words no person reads. */
export const refused = expect.any(String);
