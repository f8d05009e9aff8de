import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { TARN_ALLOWANCE_SPENT } from "#shared/product/tarn-allowance.ts";

/** Whether somebody stopped the run. Its engine tells that as an error with a code of its own. */
export const wasCancelled = (state: Pick<TranscriptState, "status" | "error"> | undefined): boolean =>
  state?.status === "cancelled" || state?.error?.code === "CANCELLED";

/** What the person did themselves needs no reason. */
export const cancelledText = ({ errorMessage }: Pick<ConversationRun, "errorMessage">): string =>
  errorMessage === TARN_ALLOWANCE_SPENT ? `Cancelled: ${errorMessage}` : "Cancelled";
