/*
 * Reads the model request out of an unvalidated classification. It is strict about the fields that
 * identify the request and lenient about its lists and `via`; a failed parse gives null instead of
 * throwing.
 */
import { z } from "zod";

const routeSchema = z.object({
  engineId: z.string(),
  credentialKind: z.enum(["oauth-chatgpt", "claude-subscription", "api-key"]),
});
/**
 * Drops the entries that do not parse and keeps the rest, so ["a", 1] read as strings gives ["a"];
 * a value that is no array becomes empty.
 */
const listOf = <Item extends z.ZodType>(item: Item) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((entries) => entries.flatMap((entry) => item.safeParse(entry).data ?? []) as z.output<Item>[]);

const requestSchema = z.discriminatedUnion("status", [
  z
    .object({
      phrase: z.string(),
      status: z.literal("matched"),
      engineId: z.string(),
      label: z.string(),
      via: z.string().optional().catch(undefined),
      routes: listOf(routeSchema),
    })
    .transform((request) => ({ ...request, via: request.via ?? request.label })),
  z.object({ phrase: z.string(), status: z.literal("unmatched"), suggestions: listOf(z.string()) }),
]);
export type PromptModelRequest = z.infer<typeof requestSchema>;

/** The model that a prompt asked for in its own words, as the classification of its run has it. */
export function readPromptModelRequest(classification: unknown): PromptModelRequest | null {
  const record = z.object({ modelRequest: requestSchema }).safeParse(classification);
  return record.data?.modelRequest ?? null;
}
