import { useEventListener } from "@vueuse/core";
import { onScopeDispose, provide, type Ref, shallowRef } from "vue";
import { createFindPaint } from "#kit/find/find-paint.ts";
import type { TranscriptScroll } from "../../conversation/scroll/transcript-scroll.ts";
import type { ThreadPaneContext } from "../../shell/base/pane-context.ts";
import { type RevealRequest, revealRequestKey } from "../../transcript/run-folds.ts";
import type { FindMatch } from "../../workspace/changes/find/find-matches.ts";
import type { OpenThread } from "../open-thread.ts";
import type { StageReveal } from "../timeline/stage-reveal.ts";
import type { SearchDocument } from "./find-index.ts";
import { elementOf, rangesIn, scanVisibleMatches } from "./visible-matches.ts";

const MAX_PAINTED = 1_000;
/** What unfolds on the way to a match takes some frames to be drawn. */
const FRAMES_TO_APPEAR = 60;
/** Marks the place of the current match where it stands in no text of the page. */
const FLAG = "data-thread-find-current";

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** The page in which matches are shown. */
export type SearchedPage = {
  open: OpenThread;
  scroll: TranscriptScroll;
  pane: ThreadPaneContext;
  content: Readonly<Ref<HTMLElement | null>>;
  footer: Readonly<Ref<HTMLElement | null>>;
  showStage: StageReveal;
};

/** What was found. */
type Matches = {
  pattern: Readonly<Ref<RegExp | null>>;
  current: Readonly<Ref<FindMatch | null>>;
  documentOf(match: FindMatch | null): SearchDocument | undefined;
  documents(): readonly SearchDocument[];
};

/** Leads to matches, through whatever is folded around them, and paints those in view. */
export function useMatchView({ open, scroll, pane, content, footer, showStage }: SearchedPage, matches: Matches) {
  const { pattern, current, documentOf } = matches;
  const reveal = shallowRef<RevealRequest | null>(null);
  provide(revealRequestKey, reveal);
  const paint = createFindPaint();

  const unfolding = (document: SearchDocument) => document.reveal.length + document.open.length > 0;
  const rangeOf = (element: Element, { index: within }: FindMatch) =>
    rangesIn(element, pattern.value!, within + 1).at(-1);

  /** Prompts that wait stand with the composer. */
  const elementFor = (document: SearchDocument) =>
    (content.value && elementOf(content.value, document)) ?? (footer.value && elementOf(footer.value, document));

  let jump = 0;
  /** The match whose text was not there when it was gone to, and where the reader was then. */
  let unseen: { match: FindMatch; moves: number } | null = null;
  async function show(match: FindMatch | null): Promise<void> {
    const mine = ++jump;
    const document = documentOf(match);
    if (!match || !document) return draw();
    stayHere();
    open.draw(document.entryId);
    if (document.stageId) showStage(document.stageId);
    const owner = document.stageId ?? document.runId;
    if (owner && unfolding(document)) {
      const { callId } = document;
      reveal.value = { seq: mine, runId: owner, reveal: document.reveal, open: document.open, callId };
    }
    const moves = scroll.moves.value;
    for (let frame = 0; frame < FRAMES_TO_APPEAR; frame++) {
      await nextFrame();
      // Meanwhile the person has searched on, or scrolls by hand.
      if (mine !== jump || !pattern.value || scroll.moves.value !== moves) return;
      const element = elementFor(document);
      const range = element && rangeOf(element, match);
      if (!range && frame < FRAMES_TO_APPEAR - 1) continue;
      const place = range ?? element;
      if (place) bringIntoView(place);
      unseen = range ? null : { match, moves };
      return draw();
    }
  }

  /** What unfolds above the view would move the page, which reads as a move of the reader. */
  function stayHere(): void {
    const top = scroll.topRun();
    scroll.detach();
    if (top) scroll.anchorTo(scroll.runElement(top.runId), { offset: top.offset, hold: true });
  }

  /** Opens what is folded around a part of a run, for whoever else leads there. */
  function unfold(runId: string, partId: string): void {
    if (open.runs.value.find(({ id }) => id === runId)?.parentRunId) showStage(runId);
    reveal.value = { seq: ++jump, runId, reveal: [`part:${partId}`], open: [] };
  }

  /** Brings the place to a third of the view, unless it can be read where it is, and keeps it while the page settles. */
  function bringIntoView(place: Element | Range): void {
    const holder = place instanceof Range ? place.commonAncestorContainer : place;
    if (footer.value?.contains(holder)) return;
    showInside(place, holder instanceof Element ? holder : holder.parentElement);
    const top = scroll.topLine();
    const bottom = footer.value?.getBoundingClientRect().top ?? window.innerHeight;
    const box = place.getBoundingClientRect();
    const isInView = box.top >= top && box.bottom <= bottom;
    scroll.detach();
    scroll.anchorTo(place, { offset: isInView ? box.top - top : (bottom - top) / 3, hold: true });
  }

  /** Long lines of code and wide tables scroll by themselves. What a prompt cuts off opens when it is scrolled to. */
  function showInside(place: Element | Range, holder: Element | null): void {
    for (let around = holder; around && around !== content.value; around = around.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(around);
      const [box, view] = [place.getBoundingClientRect(), around.getBoundingClientRect()];
      if (overflowX === "auto" && around.scrollWidth > around.clientWidth) {
        if (box.left < view.left || box.right > view.right) around.scrollLeft += box.left - view.left - view.width / 3;
      }
      if (overflowY === "hidden" && box.top >= view.bottom) around.scrollTop += box.top - view.top;
    }
  }

  let flagged: Element | null = null;
  let frame = 0;
  function draw(): void {
    cancelAnimationFrame(frame);
    flagged?.removeAttribute(FLAG);
    flagged = null;
    const [root, container, documents] = [content.value, pane.scroller.value, matches.documents()];
    if (!pattern.value || documents.length === 0 || !root || !container) return paint.clear();
    const document = documentOf(current.value);
    const element = document && elementFor(document);
    const active = element ? rangeOf(element, current.value!) : undefined;
    if (active && unseen && unseen.match === current.value) {
      if (unseen.moves === scroll.moves.value) bringIntoView(active);
      unseen = null;
    }
    const options = { root, container, documents, pattern: pattern.value, limit: MAX_PAINTED };
    paint.paint(scanVisibleMatches(options), active);
    if (!element || active) return;
    flagged = element;
    flagged.setAttribute(FLAG, "");
  }
  useEventListener(
    pane.scroller,
    "scroll",
    () => {
      if (!pattern.value) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(draw);
    },
    { passive: true },
  );

  function clear(): void {
    jump++;
    draw();
  }
  onScopeDispose(clear);

  return { show, draw, clear, unfold };
}
