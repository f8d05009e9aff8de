import { useEventListener, useResizeObserver } from "@vueuse/core";
import { nextTick, type Ref, readonly, ref, shallowRef, watchEffect } from "vue";
import type { ScrollTarget } from "./stored-positions.ts";

/** Where the view of a thread's transcript stands, and how it moves when runs come and grow. */
export type TranscriptScroll = ReturnType<typeof useTranscriptScroll>;

type TranscriptScrollOptions = {
  /** What scrolls; a header stays at its top and a footer at its end. */
  scroller: Readonly<Ref<HTMLElement | null>>;
  content: Readonly<Ref<HTMLElement | null>>;
  footer: Readonly<Ref<HTMLElement | null>>;
  headerHeight(): number;
};

/** What can be brought to a place in the view: an element, or a range of text. */
export type ScrollAnchor = { getBoundingClientRect(): DOMRect };

/** So close to its end the reader follows what is added there. */
const END_PX = 24;

const RUNS = '[data-testid^="run-"]';

/** What stands so far below the header. */
type Held = { anchor: ScrollAnchor; offset: number };

export function useTranscriptScroll({ scroller, content, footer, headerHeight }: TranscriptScrollOptions) {
  const followsOutput = ref(true);
  const lastTurnReserve = ref(0);
  const heightFloor = ref(0);
  /** What stays there while the page around it changes, until the reader moves. */
  const held = shallowRef<Held | null>(null);
  /** The text that the reader has at the top of the view. */
  let read: Held | null = null;
  /** When this changes, the text takes another height or begins further down. */
  const shapeNow = () => `${content.value?.offsetWidth} ${headerHeight()}`;
  let shape = "";
  /** Where the page itself has scrolled to. */
  let placed = 0;
  /** Counts the moves of the reader. */
  const moves = ref(0);

  function scrollTo(top: number): void {
    if (!scroller.value) return;
    scroller.value.scrollTop = top;
    placed = scroller.value.scrollTop;
  }
  const toEnd = () => scrollTo(scroller.value?.scrollHeight ?? 0);

  /** The browser has moved the reader up, as the page has become too short for where they were. */
  function isCutShort(): boolean {
    const { scrollTop, clientHeight, scrollHeight } = scroller.value!;
    return placed - scrollTop >= 1 && scrollHeight - clientHeight - scrollTop < 1;
  }

  useEventListener(
    scroller,
    "scroll",
    () => {
      // Not the reader has moved, but the text.
      if (shapeNow() !== shape) return void keepPlace();
      const { scrollTop, clientHeight, scrollHeight } = scroller.value!;
      if (Math.abs(scrollTop - placed) >= 1 && !isCutShort()) {
        placed = scrollTop;
        moves.value++;
        held.value = null;
        followsOutput.value = scrollHeight - clientHeight - scrollTop < END_PX;
      }
      read = textToKeep();
    },
    { passive: true },
  );
  /** The header and the composer, say: they stay in view wherever the reader is. */
  const staysInView = (element: EventTarget | null) =>
    Boolean(scroller.value?.contains(element as Node | null) && !content.value?.contains(element as Node | null));
  /**
   * What gets the focus must not stand behind the header or the composer. For what stands in one of them this must not
   * hold: the browser would scroll with each key to bring it out from there.
   */
  function keepInView(focused: EventTarget | null): void {
    const padding = staysInView(focused) ? "0px" : `${headerHeight()}px 0 ${footer.value?.offsetHeight ?? 0}px`;
    scroller.value?.style.setProperty("scroll-padding", padding);
  }
  // The browser scrolls to what gets the focus before it says so.
  useEventListener(document, "focusout", ({ relatedTarget }) => keepInView(relatedTarget));
  useEventListener(document, "focusin", ({ target }) => {
    keepInView(target);
    // A menu that closes leaves the focus nowhere before it gives it back.
    const hasMoved = Math.abs((scroller.value?.scrollTop ?? 0) - placed) >= 1;
    if (hasMoved && staysInView(target)) scrollTo(placed);
  });

  // Meanwhile the browser must not hold a place of its own choice: that would read as a move of the reader.
  watchEffect(() => {
    scroller.value?.style.setProperty("overflow-anchor", followsOutput.value || held.value ? "none" : "auto");
  });
  useResizeObserver([content, scroller, footer], () => keepPlace());

  async function keepPlace(): Promise<void> {
    const wasCutShort = scroller.value !== null && isCutShort();
    if (lastTurnReserve.value > 0) {
      measureLastTurnReserve();
      // The turn gets its room back before the page is painted.
      await nextTick();
    }
    keepInView(document.activeElement);
    // The browser holds no place when the layout of the page changes, and knows of no header that grows over the text.
    const holdsText = held.value && !(held.value.anchor instanceof Element && held.value.anchor.matches(RUNS));
    if (shapeNow() !== shape && !followsOutput.value && !holdsText) held.value = read ?? held.value;
    shape = shapeNow();
    if (followsOutput.value) toEnd();
    else if (held.value) {
      // Text that is drawn anew leaves its range behind.
      if (held.value.anchor.getBoundingClientRect().height === 0) held.value = null;
      else place(held.value);
    } else if (wasCutShort) scrollTo(placed);
    read = textToKeep();
  }

  function measureLastTurnReserve(): void {
    const height = scroller.value?.clientHeight ?? 0;
    lastTurnReserve.value = Math.max(0, height - headerHeight() - (footer.value?.offsetHeight ?? 0));
  }

  const runElement = (runId: string) =>
    content.value?.querySelector<HTMLElement>(`[data-testid="run-${CSS.escape(runId)}"]`) ?? null;
  const pendingElement = () => content.value?.querySelector<HTMLElement>('[data-testid="pending-followup"]') ?? null;

  /** The line below the header, where what is read begins. */
  const topLine = () => (scroller.value?.getBoundingClientRect().top ?? 0) + headerHeight();

  /** Never beyond its end: a run that is out of view does not grow to its height. */
  function place({ anchor, offset }: Held): void {
    const { top, height } = anchor.getBoundingClientRect();
    scrollTo((scroller.value?.scrollTop ?? 0) + top - topLine() - Math.max(offset, -height));
  }

  /** Puts the element so far below the header. Held, it stays there while the page around it settles. */
  function anchorTo(anchor: ScrollAnchor | null, { offset = 0, hold = false } = {}): void {
    held.value = null;
    if (!anchor || !scroller.value) return;
    place({ anchor, offset });
    // Not where it stands now: what is above it may still have to grow for it to get there.
    if (hold) held.value = { anchor, offset };
  }

  /** The first run in view, with how far below the header it begins. */
  function topRun(): Exclude<ScrollTarget, "bottom"> | null {
    const line = topLine();
    const runs = [...(content.value?.querySelectorAll<HTMLElement>(RUNS) ?? [])];
    // One that is held there may still have to grow into the view.
    const { anchor, offset } = held.value ?? {};
    const run = runs.find((element) => element === anchor || element.getBoundingClientRect().bottom > line);
    if (!run) return null;
    return {
      runId: run.dataset["testid"]!.slice("run-".length),
      offset: run === anchor ? offset! : run.getBoundingClientRect().top - line,
    };
  }

  /** The smallest piece of the first run in view that reaches into it. Whoever follows the output keeps no place. */
  function textToKeep(): Held | null {
    if (followsOutput.value) return null;
    const line = topLine();
    const top = topRun();
    let anchor = top && runElement(top.runId);
    for (let inner = anchor; inner; ) {
      anchor = inner;
      inner =
        ([...inner.children] as HTMLElement[]).find((child) => child.getBoundingClientRect().bottom > line) ?? null;
    }
    return anchor && { anchor, offset: anchor.getBoundingClientRect().top - line };
  }

  return {
    /** The reader is at the end and stays there while it grows. */
    followsOutput: readonly(followsOutput),
    /** The least height from the newest turn to the end, so that it can stand at the top of the view. */
    lastTurnReserve: readonly(lastTurnReserve),
    heightFloor: readonly(heightFloor),

    detach(): void {
      followsOutput.value = false;
    },
    repinToBottom(): void {
      followsOutput.value = true;
      toEnd();
    },
    moves: readonly(moves),
    /** Where the reader is, in terms that outlive the page. */
    position: (): ScrollTarget | null => (followsOutput.value ? "bottom" : topRun()),
    topRun,
    topLine,
    /** Scrolls as the reader would. */
    moveTo(top: number, { smooth = false } = {}): void {
      held.value = null;
      followsOutput.value = false;
      scroller.value?.scrollTo({ top, behavior: smooth ? "smooth" : "instant" });
    },
    runElement,
    anchorTo,
    anchorNewTurnToTop: (runId: string): void => anchorTo(runElement(runId)),
    anchorPendingFollowupToTop: (): void => anchorTo(pendingElement()),
    measureLastTurnReserve,
    /** Leaves the reader where they are while runs are added at the beginning, and grow. */
    addAbove(add: () => void): void {
      const element = content.value?.querySelector<HTMLElement>(RUNS);
      followsOutput.value = false;
      held.value = element ? { anchor: element, offset: element.getBoundingClientRect().top - topLine() } : null;
      // Word of how the reader came here may still be on its way.
      placed = scroller.value?.scrollTop ?? 0;
      add();
    },
    /** Keeps the place of the reader valid while the transcript is drawn anew. */
    holdTranscriptHeight(): void {
      if (!scroller.value || !content.value) return;
      const { scrollTop, clientHeight, scrollHeight } = scroller.value;
      heightFloor.value = Math.max(0, scrollTop + clientHeight - (scrollHeight - content.value.offsetHeight));
    },
    releaseTranscriptHeight(): void {
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          heightFloor.value = 0;
        }),
      );
    },
  };
}
