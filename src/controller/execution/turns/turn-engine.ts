/*
 * Looks for an engine id in three places and stops at the first that has one: the default choice
 * in the preferences, the last choice made by hand, and the newest fitting run. Null means that
 * all three came up empty.
 */
import { z } from "zod";
import { PREFERENCES_SETTING } from "#ipc/app.ts";
import { modelSelectionSchema } from "#shared/product/model-selection.ts";
import type { Database } from "../../storage/database.ts";
import { IS_MAIN_RUN } from "../../storage/runs/run-kinds.ts";
import type { Settings } from "../../storage/settings.ts";

export const NO_TURN_MODEL =
  "No model to run this turn on yet: start a thread with a model first, or pick a default model in Settings → Thread defaults.";

/**
 * Each choice has its own catch, so a malformed one reads as null and leaves the other usable. The
 * catch of the whole object covers a setting that is missing or no object.
 */
const choice = modelSelectionSchema.nullish().catch(null);
const preferencesSchema = z.object({ defaultModelSelection: choice, lastManualModelSelection: choice }).catch({});

/** The engine of a turn that a bot has by itself: the person's choice for new threads, else what they worked with last. */
export function turnEngine({
  database,
  settings,
}: {
  database: Pick<Database, "sqlite">;
  settings: Pick<Settings, "get">;
}): string | null {
  const { defaultModelSelection, lastManualModelSelection } = preferencesSchema.parse(
    settings.get(PREFERENCES_SETTING),
  );
  for (const chosen of [defaultModelSelection, lastManualModelSelection])
    if (chosen?.kind === "model" && chosen.engineId) return chosen.engineId;
  // A run without an engine_id counts by the engine its intent asked for. When two runs share a
  // submitted_at, the higher rowid wins.
  const latest = database.sqlite
    .prepare(
      `SELECT ifnull(engine_id, intent_json ->> '$.engineId') AS engineId FROM runs
       WHERE ${IS_MAIN_RUN} AND bot_slug IS NULL AND ifnull(engine_id, intent_json ->> '$.engineId') IS NOT NULL
         AND thread_id IN (SELECT id FROM threads WHERE agent_slug IS NULL)
       ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
    )
    .get();
  return (latest?.["engineId"] as string | undefined) ?? null;
}
