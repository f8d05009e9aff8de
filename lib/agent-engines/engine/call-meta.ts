import { randomUUID } from "node:crypto";
import { z } from "zod";

const metaSchema = z.object({
  /** Codex tells it here. */
  callId: z.string().optional(),
  "claudecode/toolUseId": z.string().optional(),
});

/** The id in the run's events of a call that came over MCP. */
export function callIdOf(meta: Readonly<Record<string, unknown>>): string {
  const { callId, "claudecode/toolUseId": toolUseId } = metaSchema.parse(meta);
  return callId ?? toolUseId ?? randomUUID();
}
