import { nextTick, onScopeDispose, type Ref, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { TranscriptScroll } from "../scroll/transcript-scroll.ts";

type NewTurnPlacesOptions = {
  scroll: TranscriptScroll;
  /** The newest run that no longer waits. */
  latestRunId: Readonly<Ref<string | null>>;
  findRun(runId: string): Pick<ConversationRun, "status"> | undefined;
};

/** How long a new turn is held at the top of the view, while the page around it settles. */
const HOLD_MS = 1_500;

/** Keeps what the person just sent where they expect it, at the top of the view, and their own place otherwise. */
export function useNewTurnPlaces({ scroll, latestRunId, findRun }: NewTurnPlacesOptions) {
  let gone = false;
  let holding = 0;
  const stopHolding = () => cancelAnimationFrame(holding);
  onScopeDispose(() => {
    gone = true;
    stopHolding();
  });

  /** Prompts that wait for their turn, with how often the reader had moved when they were sent. */
  const waiting = new Map<string, number>();
  watch(latestRunId, async (runId) => {
    const moves = runId === null ? undefined : waiting.get(runId);
    if (runId === null || moves === undefined) return;
    waiting.delete(runId);
    // One that was cancelled did not get its turn.
    if (findRun(runId)?.status === "cancelled") return;
    // Whoever reads something else meanwhile stays there.
    if (moves !== scroll.moves.value || scroll.followsOutput.value) return;
    scroll.measureLastTurnReserve();
    await nextTick();
    if (!gone) holdAtTop(runId);
  });

  /** Keeps the new turn where the reader expects it while its run takes its place on the page. */
  function holdAtTop(runId: string): void {
    const until = performance.now() + HOLD_MS;
    const hold = () => {
      if (performance.now() < until) {
        scroll.detach();
        scroll.anchorNewTurnToTop(runId);
        holding = requestAnimationFrame(hold);
        return;
      }
      const element = scroll.runElement(runId);
      if (element) scroll.anchorTo(element);
    };
    hold();
  }

  /** For a prompt that is sent now. One that steers the run at work is no turn of its own and moves nothing. */
  function makeRoom(steers: boolean) {
    stopHolding();
    const follows = scroll.followsOutput.value;
    if (!steers) {
      if (!follows) scroll.detach();
      scroll.measureLastTurnReserve();
    }
    const place = async (anchor: () => void) => {
      await nextTick();
      if (follows) scroll.repinToBottom();
      else if (!steers) anchor();
    };
    return {
      sent: () => place(scroll.anchorPendingFollowupToTop),
      accepted(runId: string, isQueued: boolean): void {
        if (isQueued && !follows) waiting.set(runId, scroll.moves.value);
        scroll.holdTranscriptHeight();
        if (!isQueued) void place(scroll.anchorPendingFollowupToTop);
      },
      /** The thread shows its run. */
      async drawn(runId: string, isQueued: boolean): Promise<void> {
        if (isQueued) {
          if (follows) scroll.repinToBottom();
          return;
        }
        await nextTick();
        scroll.measureLastTurnReserve();
        await place(() => holdAtTop(runId));
      },
      settled: scroll.releaseTranscriptHeight,
    };
  }

  return { makeRoom, stopHolding };
}
