/*
 * Works out from the DOM which run and stage the reader is looking at, and which runs have a
 * prompt, answer, error or attachment standing at the top line. Scrolling, resizing and direct
 * children coming or going all ask for the same look, and one pending timer serves them together.
 * When it fires, all runs are measured, and the shared viewport is replaced only if some field has
 * changed.
 */
import { useEventListener, useMutationObserver, useResizeObserver } from "@vueuse/core";
import { onScopeDispose, type Ref, shallowReadonly, shallowRef } from "vue";
import type { TranscriptScroll } from "./transcript-scroll.ts";

/** What the reader has in view. */
export type Viewport = {
  currentRunId: string | null;
  currentStageId: string | null;
  /** Of which run these stand at the top of the view. */
  promptAtTopRunId: string | null;
  answerAtTopRunId: string | null;
  errorAtTopRunId: string | null;
  attachmentsAtTopRunId: string | null;
};

type ViewportOptions = {
  scroller: Readonly<Ref<HTMLElement | null>>;
  content: Readonly<Ref<HTMLElement | null>>;
  scroll: Pick<TranscriptScroll, "topLine">;
  /** Nobody asks while the page is out of sight. */
  active: Readonly<Ref<boolean>>;
};

const NOWHERE: Viewport = {
  currentRunId: null,
  currentStageId: null,
  promptAtTopRunId: null,
  answerAtTopRunId: null,
  errorAtTopRunId: null,
  attachmentsAtTopRunId: null,
};

const LOOK_MS = 100;
const BELOW_HEADER = 12;
const NEAR = 24;
/** Where people look: a third of the way down. */
const FOCUS = 1 / 3;

/** Follows what the reader has in view. In a long thread it takes a while to see, and no more than a map needs to know. */
export function useViewportTracker({ scroller, content, scroll, active }: ViewportOptions): Readonly<Ref<Viewport>> {
  const viewport = shallowRef(NOWHERE);
  let timer: ReturnType<typeof setTimeout> | undefined;

  function probe(): void {
    timer = undefined;
    if (!scroller.value || !content.value) return;
    const box = scroller.value.getBoundingClientRect();
    const top = scroll.topLine() + BELOW_HEADER;
    const focus = box.top + box.height * FOCUS;
    // In a low view a third of the height can lie above the top line. A box from 0 to 150 gives
    // 50, while a top line of 60 gives 72, so 72 is taken.
    const next = look(content.value, top, Math.max(focus, top));
    // Each look builds a new object, so without this comparison watchers would wake after every
    // look, even when nothing had changed.
    const isSame = (Object.keys(next) as (keyof Viewport)[]).every((key) => next[key] === viewport.value[key]);
    if (!isSame) viewport.value = next;
  }
  const ask = () => {
    // A pending timer is kept, not restarted, so a long scroll is looked at while it lasts and not
    // just at its end.
    if (active.value) timer ??= setTimeout(probe, LOOK_MS);
  };
  useEventListener(scroller, "scroll", ask, { passive: true });
  useResizeObserver([scroller, content], ask);
  useMutationObserver(content, ask, { childList: true });
  onScopeDispose(() => clearTimeout(timer));
  return shallowReadonly(viewport);
}

function look(content: HTMLElement, top: number, focus: number): Viewport {
  const runs = [...content.querySelectorAll<HTMLElement>(':scope > [data-testid^="run-"]')].map((element) => ({
    element,
    id: element.dataset["testid"]!.slice("run-".length),
    box: element.getBoundingClientRect(),
  }));
  const isAtTop = (element: Element | null | undefined) =>
    Boolean(element && Math.abs(element.getBoundingClientRect().top - top) <= NEAR);
  const atTop = runs.filter(({ box }) => box.top - NEAR <= top && box.bottom + NEAR >= top);
  // Only the last match in a run is measured: an earlier text part at the line does not count.
  const find = (selector: string) => atTop.find(({ element }) => isAtTop(lastOf(element, selector)))?.id ?? null;

  const distance = ({ box }: (typeof runs)[number]) => Math.max(box.top - focus, focus - box.bottom, 0);
  // The distance is 0 inside a run. With the focus at 200, a run that ends at 180 beats one that
  // starts at 250, and on a tie the earlier run stays.
  const current = runs.length > 0 ? runs.reduce((best, run) => (distance(run) < distance(best) ? run : best)) : null;
  const stage = [...(current?.element.querySelectorAll<HTMLElement>('[data-testid^="stage-"]') ?? [])].find(
    (element) => {
      const box = element.getBoundingClientRect();
      return box.top <= focus && box.bottom >= focus;
    },
  );
  return {
    currentRunId: current?.id ?? null,
    currentStageId: stage?.dataset["testid"]?.slice("stage-".length) ?? null,
    promptAtTopRunId: runs.find(({ element }) => isAtTop(element))?.id ?? null,
    answerAtTopRunId: find('[data-chat-part-type="text"]'),
    errorAtTopRunId: find('[data-testid="terminal-error"]'),
    attachmentsAtTopRunId: find('[data-testid="prompt-attachment-link"]'),
  };
}

function lastOf(element: Element, selector: string): Element | undefined {
  return [...element.querySelectorAll(selector)].at(-1);
}
