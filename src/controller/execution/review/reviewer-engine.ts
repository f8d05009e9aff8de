import { resolveLocalEngine } from "#lib/agent-runs/payload/engine.ts";
import type { Log } from "#lib/log.ts";
import type { Database } from "../../storage/database.ts";
import type { ModelServices } from "../services.ts";

export type ReviewerEngine = { engineId: string; model: string };

/** On which engine and model a run works or worked; null before it had one. */
export function engineOfRun({ sqlite }: Database, runId: string): ReviewerEngine | null {
  const row = sqlite
    .prepare(
      `SELECT coalesce(engine_id, intent_json ->> '$.engineId') AS engineId,
         coalesce(model, intent_json ->> '$.model', engine_id, intent_json ->> '$.engineId') AS model
       FROM runs WHERE id = ?`,
    )
    .get(runId);
  return row?.["engineId"] ? (row as ReviewerEngine) : null;
}

/** The model that the person wants for a review, or that of the reviewed run when the other cannot be used now. */
export async function reviewerEngine(
  wanted: string | null | undefined,
  reviewed: ReviewerEngine | null,
  { gate, log }: Pick<ModelServices, "gate"> & { log: Log },
): Promise<ReviewerEngine | null> {
  if (!wanted || wanted === reviewed?.engineId) return reviewed;
  try {
    const { model } = resolveLocalEngine(wanted);
    const answer = await gate(wanted);
    if (answer.ok) return { engineId: wanted, model };
    throw new Error(answer.message);
  } catch (error) {
    log(`The reviewer model ${wanted} cannot be used now; the review uses the reviewed run's model.`, error);
    return reviewed;
  }
}
