import { buildLocalModelRow } from "#lib/ai-models/model-row.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import type { EngineInput, RoleDescriptor, RunPayload } from "../../run-payload.ts";

export type WorkerMode = "explore" | "implement";

/** A window that every model on this machine has, when nobody knows its own. */
const SMALL_WINDOW = 32_768;

/** The sub-agents that may change files at once, unless the thread's settings say otherwise. */
const DEFAULT_IMPLEMENTERS = 2;

export const implementersAtOnce = ({ maxParallelImplementers = DEFAULT_IMPLEMENTERS }: EngineInput): number =>
  maxParallelImplementers;

type WorkerModel = Pick<RoleDescriptor, "engineId" | "model" | "modelLimits">;

/** The model that a worker runs on: the one that is asked for, else its usual one, else the mode's, else the lead's. */
export function chooseWorkerModel(
  { engineId, input }: Pick<RunPayload, "engineId" | "input">,
  { mode, asked, usual }: { mode: WorkerMode; asked: string | undefined; usual: string | undefined },
): WorkerModel {
  const { workerModels = [] } = input;
  const named = (name = "") =>
    workerModels.find((model) =>
      [model.engineId, model.label, ...model.aliases].some((known) => known.toLowerCase() === name.toLowerCase()),
    )?.descriptor;
  const found = named(asked);
  if (asked && !found) {
    const known = workerModels.map(({ label }) => label).join(", ");
    throw new Error(`There is no model ${asked} for sub-agents. ${known ? `There are: ${known}.` : "Leave it out."}`);
  }
  const role = mode === "implement" ? input.implementerSubagent : input.subagent;
  return found ?? named(usual) ?? role ?? { engineId, model: input.model };
}

/** What the engine is told of a run, as if the worker's model led it in this mode. */
export function workerPayload(
  lead: RunPayload,
  { engineId, model, modelLimits }: WorkerModel,
  mode: WorkerMode,
): RunPayload {
  const isLocal = engineId.startsWith("api:");
  const label = marlowModelId(engineId) === null ? "Ollama" : "Marlow";
  return {
    ...lead,
    engineId,
    modelRow: isLocal
      ? (buildLocalModelRow({
          model,
          contextWindow: modelLimits?.context ?? SMALL_WINDOW,
          vision: false,
        }) as RunPayload["modelRow"])
      : null,
    credential: isLocal ? { kind: "desktop-local", provider: "custom-openai", label } : undefined,
    input: { ...lead.input, model, mode: mode === "implement" ? "implementing" : "asking", resume: undefined },
  };
}
