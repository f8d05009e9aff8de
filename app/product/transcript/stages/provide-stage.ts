import { provide, toRef } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { provideRunCalls } from "../run-calls.ts";
import { provideRunFolds } from "../run-folds.ts";
import { runIdKey } from "../run-id.ts";

/** Gives the parts of a stage's transcript what they know of it. It outlives that the stage is folded. */
export function provideStage(stageId: () => string, state: () => TranscriptState | undefined): void {
  provide(runIdKey, toRef(stageId));
  provideRunFolds(stageId);
  provideRunCalls(toRef(state));
}
