import { z } from "zod";

/** What an engine relays for the usage ledger of its run. */
export const RELAYED_USAGE_KINDS = [
  "modelCall",
  "compactionSummary",
  "contextManifest",
  "advisor",
  "advisorLifecycle",
  "vision",
  "summarizer",
  "subagent",
  "webSearch",
  "workerLifecycle",
] as const;

const relayedUsageSchema = z.object({
  kind: z.enum(RELAYED_USAGE_KINDS),
  /** The same for a frame that is read again. */
  writeId: z.string().min(1).max(512),
  payload: z.record(z.string(), z.unknown()),
});
export type RelayedUsage = z.infer<typeof relayedUsageSchema>;

/** The usage write that an engine relayed, or null when it is none. */
export function parseRelayedRunUsage(raw: unknown): RelayedUsage | null {
  return relayedUsageSchema.safeParse(raw).data ?? null;
}
