import type { RunPayload } from "#lib/agent-engines/run-payload.ts";
import { given } from "#shared/events/given.ts";
import { resolveLocalEngine } from "./engine.ts";
import type { PreparationInput } from "./preparation.ts";
import { credentialOf, engineTarget, previewOrigins, rowOf } from "./run-payload.ts";

/** What a stage's owner asks of its model: the prompts, the mode, and whatever else the engine takes. */
export type StageInput = Pick<RunPayload["input"], "prompt" | "systemPrompt" | "mode"> & Partial<RunPayload["input"]>;

type StagePayloadOptions = Pick<
  PreparationInput,
  "apiModel" | "apps" | "installationId" | "localModel" | "runId" | "target" | "threadId"
> & { engineId: string; input: StageInput };

/** The record that the engine of a stage gets. A stage asks nobody, so it never pauses. */
export function buildStagePayload({
  runId,
  threadId,
  engineId,
  target,
  installationId,
  input,
  apps,
  ...models
}: StagePayloadOptions): { engineId: string } & Omit<RunPayload, "answerPath"> {
  const { family, model } = resolveLocalEngine(engineId);
  const { fork, workspace } = engineTarget(target);
  const isApi = family === "api";
  return {
    engineId,
    input: {
      modeSource: "user_picked",
      contextMessages: [],
      omitAskUser: true,
      localPreviews: { origins: previewOrigins(apps) },
      ...input,
      queryId: runId,
      threadId,
      model,
      executionDevice: { installationId },
      ...given(workspace),
    },
    fork,
    suspendOnAsk: false,
    claudePermissionPolicy: "allowlist",
    engineSeqBase: 0,
    ...(isApi && {
      modelRow: rowOf(models, model),
      credential: credentialOf(models, engineId) as NonNullable<RunPayload["credential"]>,
    }),
  };
}
