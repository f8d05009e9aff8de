/*
 * Builds a `StageEngine` from the stores a test passes, fills in quiet defaults and stops it when
 * the test finishes. The caller's options are spread last, so they replace a default such as
 * `label` or `recordUsage`.
 */
import { onTestFinished } from "vitest";
import { StageEngine, type StageEngineOptions } from "../../src/controller/execution/stage-engine.ts";
import { ActivityHub } from "../../src/controller/streams/activity-hub.ts";

type Stores = Pick<StageEngineOptions, "bus" | "database" | "engine" | "runs">;

/** A stage engine for the running test, whose engines cost nothing. */
export function stageEngineFor({ database, ...options }: Stores & Partial<StageEngineOptions>): StageEngine {
  const stages = new StageEngine({
    label: "check",
    log: () => {},
    database,
    installationId: database.installationId,
    activity: new ActivityHub(),
    engineEnvironment: () => ({}),
    recordUsage: () => "stored",
    recordCredential: () => {},
    ...options,
  });
  onTestFinished(() => stages.stop());
  return stages;
}
