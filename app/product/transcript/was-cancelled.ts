import type { TranscriptState } from "#shared/events/transcript-state.ts";

/** Whether somebody stopped the run. Its engine tells that as an error with a code of its own. */
export const wasCancelled = (state: Pick<TranscriptState, "status" | "error"> | undefined): boolean =>
  state?.status === "cancelled" || state?.error?.code === "CANCELLED";
