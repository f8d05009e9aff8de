import { useDebounceFn, useEventListener } from "@vueuse/core";
import { nextTick, type Ref, watch } from "vue";
import { STORE_EVENT } from "#ipc/store-event.ts";
import { storedPositions } from "./stored-positions.ts";
import type { TranscriptScroll } from "./transcript-scroll.ts";

type ScrollPositionOptions = {
  threadId: string;
  scroller: Readonly<Ref<HTMLElement | null>>;
  scroll: TranscriptScroll;
  /** The runs are known, and none of them is asked for by a link. */
  ready: Readonly<Ref<boolean>>;
  /** The turn that a thread opens with whose reader left no place. */
  newestRunId(): string | null;
  /** What is written now is followed. */
  isStreaming(): boolean;
  /** Brings a run into the part of the transcript that is drawn. */
  draw(runId: string): void;
};

const QUIET = 250;
const MAX_WAIT = 2_000;

/** Opens a thread where its reader left it, and keeps where they are. */
export function useScrollPosition(options: ScrollPositionOptions): void {
  const { threadId, scroller, scroll, ready, newestRunId, isStreaming, draw } = options;
  let isOpen = false;

  const save = useDebounceFn(
    () => {
      const position = isOpen ? scroll.position() : null;
      if (position) storedPositions.set(threadId, position);
    },
    QUIET,
    { maxWait: MAX_WAIT },
  );
  useEventListener(scroller, "scroll", save, { passive: true });
  useEventListener(window, ["pagehide", STORE_EVENT], () => save.flush());

  async function open(): Promise<void> {
    const stored = isStreaming() ? "bottom" : storedPositions.get(threadId);
    const target = stored ?? { runId: newestRunId() ?? "", offset: 0 };
    if (target !== "bottom") draw(target.runId);
    await nextTick();
    const run =
      target === "bottom" ? null : (scroll.runElement(target.runId) ?? scroll.runElement(newestRunId() ?? ""));
    if (run && target !== "bottom") {
      scroll.detach();
      scroll.anchorTo(run, { offset: target.offset, hold: true });
    } else {
      scroll.repinToBottom();
    }
    isOpen = true;
  }

  const stop = watch(
    ready,
    (isReady) => {
      if (!isReady) return;
      queueMicrotask(() => stop());
      void open();
    },
    { immediate: true },
  );
}
