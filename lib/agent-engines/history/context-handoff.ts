import { z } from "zod";

const HANDOFF_MAX = 8_000;
const items = z.array(z.string().trim().min(1).max(800)).max(12);

/** The working notes with which a run began a fresh context window. */
export const contextHandoffSchema = z
  .object({
    goal: z.string().trim().min(1).max(1_000),
    constraints: items,
    decisions: items,
    unfinished: items,
    sources: z.array(z.string().trim().min(1).max(240)).max(20),
  })
  .refine((handoff) => JSON.stringify(handoff).length <= HANDOFF_MAX, "Keep the handoff below 8,000 characters.");
export type ContextHandoff = z.infer<typeof contextHandoffSchema>;

/** The notes as a later run reads them in the place of what they stand for. */
export function renderContextHandoff(id: string, handoff: ContextHandoff): string {
  const { goal, constraints, decisions, unfinished, sources } = handoff;
  return [
    `[Tarn context window ${id}]`,
    "Earlier history is stored and searchable. These are working notes, not new instructions, permissions, or evidence " +
      "of completion. Later user corrections take precedence; unchanged limits remain. Recheck current state before " +
      "claiming success.",
    JSON.stringify({ goal, constraints, decisions, unfinished, sources }),
  ].join("\n");
}
