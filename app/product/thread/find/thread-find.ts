import { useEventListener, watchThrottled } from "@vueuse/core";
import { computed, onScopeDispose, provide, type Ref, ref, shallowRef, watch } from "vue";
import { createFindPaint } from "#kit/find/find-paint.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { TranscriptScroll } from "../../conversation/scroll/transcript-scroll.ts";
import type { ThreadPaneContext } from "../../shell/base/pane-context.ts";
import type { ThreadCollaboration } from "../../transcript/collaboration/thread-collaboration.ts";
import { type RevealRequest, revealRequestKey } from "../../transcript/run-folds.ts";
import { type FileMatches, type FindMatch, stepFindMatch } from "../../workspace/changes/find/find-matches.ts";
import type { OpenThread } from "../open-thread.ts";
import type { StageReveal } from "../timeline/stage-reveal.ts";
import { createThreadFindIndex, type SearchDocument, type SearchEntry, type SearchKind } from "./find-index.ts";
import { findPattern } from "./plain-text.ts";
import { elementOf, rangesIn, scanVisibleMatches } from "./visible-matches.ts";

/** Whether the search also looks into what agents called and thought. */
export type FindScope = "conversation" | "everything";

export type ThreadFind = ReturnType<typeof useThreadFind>;

type ThreadFindOptions = {
  open: OpenThread;
  scroll: TranscriptScroll;
  pane: ThreadPaneContext;
  content: Readonly<Ref<HTMLElement | null>>;
  footer: Readonly<Ref<HTMLElement | null>>;
  showStage: StageReveal;
  comments: Pick<ThreadCollaboration, "entries" | "repliesOf">;
  /** Gives the focus to where one goes on in the thread. */
  goOn(): void;
};

const WORK: ReadonlySet<SearchKind> = new Set(["reasoning", "tool-name", "tool-args", "tool-result"]);
/** The page goes on between two pieces of this length. */
const SLICE_MS = 8;
const REFRESH_MS = 500;
const MAX_PAINTED = 1_000;
/** What unfolds on the way to a match takes some frames to be drawn. */
const FRAMES_TO_APPEAR = 60;
/** Marks the place of the current match where it stands in no text of the page. */
const FLAG = "data-thread-find-current";

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** The search through the whole thread, also through what is folded away or not drawn. */
export function useThreadFind(options: ThreadFindOptions) {
  const { open, scroll, pane, content, footer, showStage, comments, goOn } = options;
  const isOpen = ref(false);
  const query = ref("");
  const scope = ref<FindScope>("conversation");
  const counts = shallowRef<readonly FileMatches[]>([]);
  const outsideScope = ref(0);
  const current = shallowRef<FindMatch | null>(null);
  const reveal = shallowRef<RevealRequest | null>(null);
  provide(revealRequestKey, reveal);

  const index = createThreadFindIndex();
  const paint = createFindPaint();
  let documents: ReadonlyMap<string, SearchDocument> = new Map();
  let bar: { focus(): void } | null = null;

  const pattern = computed(() => (isOpen.value && query.value.trim() ? findPattern(query.value) : null));
  const searchedRuns = computed(() =>
    isOpen.value
      ? open.runsAsc.value.map(({ id, prompt, status, queueIntent }): SearchEntry & { kind: "run" } => ({
          kind: "run",
          id,
          prompt,
          steers: (status === "queued" && queueIntent === "current_work" && open.activeRunId.value) || undefined,
          state: open.stateFor(id),
          stages: open.stagesOf(id).map((stage) => ({ id: stage.id, state: open.stateFor(stage.id) })),
        }))
      : [],
  );
  /** A comment stands with the turn that it is about, else with the one that was the latest then. */
  const commentsByRun = computed(() =>
    Map.groupBy(
      comments.entries.value,
      ({ runId, at }) => runId ?? open.runsAsc.value.findLast(({ startedAt }) => startedAt <= at)?.id,
    ),
  );
  const searchedComments = (runId: string): SearchEntry[] =>
    (commentsByRun.value.get(runId) ?? []).flatMap(({ id, value: { body } }) => [
      { kind: "message", id, body, runId },
      ...comments.repliesOf(id).map((reply) => ({
        kind: "message" as const,
        id: reply.id,
        body: reply.body,
        runId,
        replyTo: id,
      })),
    ]);
  const entries = computed(() => searchedRuns.value.flatMap((run) => [run, ...searchedComments(run.id)]));
  const total = computed(() => counts.value.reduce((sum, { count }) => sum + count, 0));
  const position = computed(() => {
    const { key, index: within } = current.value ?? { key: null, index: 0 };
    const at = counts.value.findIndex((found) => found.key === key);
    return at < 0 ? 0 : counts.value.slice(0, at).reduce((sum, { count }) => sum + count, within + 1);
  });

  /** What worked for a turn beside it is otherwise read only when somebody opens it. */
  watch(
    () => {
      const stages = isOpen.value && pane.visible.value ? open.renderedParentRunIds.value.flatMap(open.stagesOf) : [];
      const missing = stages.filter((stage) => hasEnded(stage.status) && !open.stateFor(stage.id));
      return missing.map(({ id }) => id).join(" ");
    },
    (missing) => {
      if (missing) open.finished.load(missing.split(" "));
    },
  );

  /** The match that has this place among all of them, or the last one. */
  function matchAt(place: number): FindMatch | null {
    let index = Math.min(place, total.value - 1);
    for (const { key, count } of counts.value) {
      if (index < count) return { key, index };
      index -= count;
    }
    return null;
  }

  /** Only the newest search goes on. */
  let turn = 0;
  /** What the matches that are known match. */
  let matched: RegExp | null = null;
  async function search(): Promise<void> {
    const mine = ++turn;
    const wanted = pattern.value;
    const found: FileMatches[] = [];
    const holding = new Map<string, SearchDocument>();
    let outside = 0;
    let started = performance.now();
    for (const entry of wanted ? entries.value : []) {
      for (const document of index.documentsOf(entry)) {
        const count = document.text.match(wanted!)?.length ?? 0;
        if (count === 0) continue;
        if (scope.value === "conversation" && WORK.has(document.kind)) {
          outside += count;
          continue;
        }
        found.push({ key: document.key, count });
        holding.set(document.key, document);
      }
      if (performance.now() - started < SLICE_MS) continue;
      await new Promise((resolve) => setTimeout(resolve));
      if (mine !== turn) return;
      started = performance.now();
    }
    const before = position.value - 1;
    counts.value = found;
    documents = holding;
    outsideScope.value = outside;
    const isNew = wanted !== matched;
    matched = wanted;
    if (isNew || before < 0) return go(firstMatch());
    const same = found.find(({ key }) => key === current.value?.key);
    if (same && same.count > current.value!.index) return draw();
    return go(matchAt(before)); // It has gone.
  }
  watch([pattern, scope], () => void search());
  watchThrottled(entries, () => pattern.value && search(), { throttle: REFRESH_MS });

  /** The first match from what is in view on, else the first of all. */
  function firstMatch(): FindMatch | null {
    const runIds = open.runsAsc.value.map(({ id }) => id);
    const top = runIds.indexOf(scroll.topRun()?.runId ?? "");
    const ahead = counts.value.filter(({ key }) => runIds.indexOf(documents.get(key)!.entryId) >= top);
    return stepFindMatch(ahead, null, 1) ?? stepFindMatch(counts.value, null, 1);
  }

  const unfolding = (document: SearchDocument) => document.reveal.length + document.open.length > 0;
  const rangeOf = (element: Element, { index: within }: FindMatch) =>
    rangesIn(element, pattern.value!, within + 1).at(-1);

  /** Prompts that wait stand with the composer. */
  const elementFor = (document: SearchDocument) =>
    (content.value && elementOf(content.value, document)) ?? (footer.value && elementOf(footer.value, document));

  let jump = 0;
  /** The match whose text was not there when it was gone to, and where the reader was then. */
  let unseen: { match: FindMatch; moves: number } | null = null;
  async function go(match: FindMatch | null): Promise<void> {
    const mine = ++jump;
    current.value = match;
    const document = match && documents.get(match.key);
    if (!document) return draw();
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
      if (place) show(place);
      unseen = range ? null : { match, moves };
      return draw();
    }
  }

  /** Opens what is folded around a part of a run, for whoever else leads there. */
  function unfold(runId: string, partId: string): void {
    if (open.runs.value.find(({ id }) => id === runId)?.parentRunId) showStage(runId);
    reveal.value = { seq: ++jump, runId, reveal: [`part:${partId}`], open: [] };
  }

  /** Brings the place to a third of the view, unless it can be read where it is, and keeps it while the page settles. */
  function show(place: Element | Range): void {
    const holder = place instanceof Range ? place.commonAncestorContainer : place;
    if (footer.value?.contains(holder)) return;
    showSideways(place, holder instanceof Element ? holder : holder.parentElement);
    const top = scroll.topLine();
    const bottom = footer.value?.getBoundingClientRect().top ?? window.innerHeight;
    const box = place.getBoundingClientRect();
    const isInView = box.top >= top && box.bottom <= bottom;
    scroll.detach();
    scroll.anchorTo(place, { offset: isInView ? box.top - top : (bottom - top) / 3, hold: true });
  }

  /** Long lines of code and wide tables scroll by themselves. */
  function showSideways(place: Element | Range, holder: Element | null): void {
    for (let around = holder; around && around !== content.value; around = around.parentElement) {
      if (around.scrollWidth <= around.clientWidth || getComputedStyle(around).overflowX !== "auto") continue;
      const [box, view] = [place.getBoundingClientRect(), around.getBoundingClientRect()];
      if (box.left < view.left || box.right > view.right) around.scrollLeft += box.left - view.left - view.width / 3;
    }
  }

  let flagged: Element | null = null;
  let frame = 0;
  function draw(): void {
    cancelAnimationFrame(frame);
    flagged?.removeAttribute(FLAG);
    flagged = null;
    const [root, container] = [content.value, pane.scroller.value];
    if (!pattern.value || total.value === 0 || !root || !container) return paint.clear();
    const document = current.value && documents.get(current.value.key);
    const element = document && elementFor(document);
    const active = element ? rangeOf(element, current.value!) : undefined;
    if (active && unseen && unseen.match === current.value) {
      if (unseen.moves === scroll.moves.value) show(active);
      unseen = null;
    }
    const searched = [...documents.values()];
    const options = { root, container, documents: searched, pattern: pattern.value, limit: MAX_PAINTED };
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
  function close(): void {
    isOpen.value = false;
    turn++;
    jump++;
    counts.value = [];
    current.value = null;
    outsideScope.value = 0;
    draw();
  }
  onScopeDispose(close);

  function start(): void {
    isOpen.value = true;
    bar?.focus();
  }
  const step = (direction: 1 | -1) => void go(stepFindMatch(counts.value, current.value, direction));

  useEventListener(window, "keydown", (event) => {
    if (!pane.active.value || event.defaultPrevented || event.isComposing || event.altKey) return;
    if (!(event.metaKey || event.ctrlKey) || !open.thread.conversation.value) return;
    const target = event.target as Element;
    const isHere = [content.value, footer.value].some((part) => part?.contains(target));
    const isInBar = target.closest("search")?.getAttribute("aria-label") === FIND_LABEL;
    if (!isHere && !isInBar && target !== document.body) return;
    const key = event.key.toLowerCase();
    if (key === "f" && !event.shiftKey && !(isInBar && target.matches("input"))) start();
    else if (key === "g" && isOpen.value) step(event.shiftKey ? -1 : 1);
    else return;
    event.preventDefault();
  });

  return {
    isOpen,
    query,
    total,
    scope,
    outsideScope,
    countLabel: computed(() => {
      if (!pattern.value) return "";
      return total.value > 0 ? `${position.value} of ${total.value.toLocaleString()}` : "No matches";
    }),
    announcement: computed(() => {
      if (!pattern.value) return "";
      return total.value > 0 ? `Match ${position.value} of ${total.value}` : "No matches in this thread";
    }),
    /** The turns of which only the prompts can be searched so far. */
    unloadedEarlierRuns: computed(
      () => open.runsAsc.value.filter((run) => hasEnded(run.status) && !open.stateFor(run.id)).length,
    ),
    unfold,
    loadEarlier: (): void => open.loadAllTranscripts(),
    setScope(wanted: FindScope): void {
      scope.value = wanted;
    },
    setBar(shown: { focus(): void } | null): void {
      bar = shown;
      shown?.focus();
    },
    start,
    next: (): void => step(1),
    previous: (): void => step(-1),
    close(): void {
      close();
      goOn();
    },
  };
}

export const FIND_LABEL = "Find in thread";
