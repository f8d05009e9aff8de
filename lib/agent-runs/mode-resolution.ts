import { type RunMode, runModeSchema } from "#shared/product/conversation.ts";

/** How a run works: as its prompt asked, else as its thread is set. Nothing else holds back a run from changing files. */
export function decideRunMode(
  intentMode: string | undefined,
  threadMode: string | null,
): { mode: RunMode; modeSource: "classifier" | "user_picked" } {
  const mode = runModeSchema.safeParse(intentMode ?? threadMode).data;
  return mode ? { mode, modeSource: "user_picked" } : { mode: "implementing", modeSource: "classifier" };
}

/** Whether the person has set the thread so that nothing changes files there unless they ask for it. */
export function isReadOnlyThread(threadModeSetting: string | null): boolean {
  return threadModeSetting === "asking" || threadModeSetting === "planning";
}

/**
 * The mode of a run that an agent has started in its thread. It is never stronger than that of the run from which it comes,
 * nor than the thread allows.
 */
export function modeFromAgent({
  sourceMode,
  threadModeSetting,
}: {
  sourceMode: string | null;
  threadModeSetting: string | null;
}): "asking" | "planning" | "implementing" {
  if (threadModeSetting === "asking" || threadModeSetting === "planning") return threadModeSetting;
  return sourceMode === "implementing" || sourceMode === "planning" ? sourceMode : "asking";
}
