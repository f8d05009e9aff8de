import { WORKER_CONDUCT } from "#lib/agent-runs/guidance/delegation.ts";
import { appendRepositoryInstructionDiscoveryPrompt } from "#lib/agent-runs/run-sections/repositories.ts";
import { promptText } from "#lib/prompt-text.ts";
import type { AgentDefinitionEntry } from "../../run-payload.ts";
import type { WorkerMode } from "./worker-model.ts";

/** One of the texts beside this file. */
export function text(name: string, values?: Readonly<Record<string, string | number>>): string {
  return promptText(`agent-engines/engine/workers/texts/${name}.md`, values);
}

type WorkerPrompt = {
  mode: WorkerMode;
  /** Where it works, when that is not the lead's own place. */
  workspace: string;
  /** What holds in the run's workspace. */
  context: string | undefined;
  definition: AgentDefinitionEntry | undefined;
};

export function workerSystemPrompt({ mode, workspace, context, definition }: WorkerPrompt): string {
  const parts = [text(mode), WORKER_CONDUCT, context, workspace];
  const prompt = appendRepositoryInstructionDiscoveryPrompt(parts.filter(Boolean).join("\n\n"));
  return definition?.instructions ? `${prompt}\n\n# ${definition.name}\n\n${definition.instructions}` : prompt;
}
