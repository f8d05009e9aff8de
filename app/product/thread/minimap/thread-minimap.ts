import { useEventListener, useLocalStorage, useResizeObserver } from "@vueuse/core";
import {
  computed,
  nextTick,
  onScopeDispose,
  provide,
  type Ref,
  readonly,
  ref,
  shallowReactive,
  shallowRef,
  watch,
} from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { TranscriptScroll } from "../../conversation/scroll/transcript-scroll.ts";
import { useViewportTracker } from "../../conversation/scroll/viewport-tracker.ts";
import type { ThreadPaneContext } from "../../shell/base/pane-context.ts";
import { attachmentCountKey } from "../../transcript/attachments/attachment-count.ts";
import { runMark } from "../../transcript/marks.ts";
import type { OpenThread } from "../open-thread.ts";
import { isPrompt } from "../thread-runs.ts";
import type { StageReveal } from "../timeline/stage-reveal.ts";
import { createExcerpts, type MinimapItem, minimapItems, queuedItems } from "./minimap-items.ts";

/** Where something stands in the transcript, in pixels or as shares of its height. */
export type Stretch = { top: number; height: number };

export type ThreadMinimap = ReturnType<typeof useThreadMinimap>;

type ThreadMinimapOptions = {
  open: OpenThread;
  scroll: TranscriptScroll;
  pane: ThreadPaneContext;
  content: Readonly<Ref<HTMLElement | null>>;
  footer: Readonly<Ref<HTMLElement | null>>;
  showStage: StageReveal;
  /** Opens a prompt that waits. */
  openQueued(runId: string): void;
};

/** The map of a growing answer need not follow each word, and less so the more pieces move with it. */
const MEASURE_MS = 250;
const MEASURE_MS_EACH = 5;

/** Where an answer begins below its prompt, as long as the browser has not drawn it. */
const PROMPT_PX = 64;

/** A run out of view has a height and nothing in it: to ask for more would have all of them drawn. */
function stretchOf(run: Element, kind: MinimapItem["kind"], selector: string): { top: number; bottom: number } {
  const { top, bottom } = run.getBoundingClientRect();
  if (kind === "prompt" || kind === "run") return { top, bottom };
  const isDrawn = run.firstElementChild?.checkVisibility({ contentVisibilityAuto: true });
  const target = isDrawn ? run.parentElement?.querySelector(selector)?.getBoundingClientRect() : null;
  return target ?? { top: Math.min(top + PROMPT_PX, bottom), bottom };
}

const isSameItem = (one: MinimapItem, other: MinimapItem) =>
  one === other ||
  (one.id === other.id &&
    one.kind === other.kind &&
    one.excerpt === other.excerpt &&
    one.runNumber === other.runNumber);

const clamp = (share: number) => Math.min(1, Math.max(0, share));

/** What the map beside a thread shows, and where it leads. */
export function useThreadMinimap({ open, scroll, pane, content, footer, showStage, openQueued }: ThreadMinimapOptions) {
  const expanded = useLocalStorage("tarn-local:thread-map", true);
  /** A single turn has nothing to find one's way in. */
  const isUseful = computed(() => open.runsAsc.value.length > 1);
  const shown = computed(() => expanded.value && isUseful.value);

  const producedCounts = shallowReactive(new Map<string, number>());
  provide(attachmentCountKey, (runId, count) => void producedCounts.set(runId, count));

  const excerpts = createExcerpts();
  const items = computed((before: readonly MinimapItem[] = []): readonly MinimapItem[] => {
    if (!shown.value) return [];
    const prompts = open.runs.value.filter(isPrompt).reverse();
    const numbers = new Map(prompts.map((run, index) => [run.id, index + 1]));
    const runs = open.renderedTimelineEntries.value.flatMap((entry) => ("run" in entry ? [entry.run] : []));
    const numbered = (run: ConversationRun) => ({ run, runNumber: numbers.get(run.id) ?? 0 });
    const drawn = runs.map((run) => ({
      ...numbered(run),
      state: open.stateFor(run.id),
      stages: open.stagesOf(run.id),
      producedCount: producedCounts.get(run.id) ?? 0,
    }));
    const now = [...minimapItems(drawn, excerpts), ...queuedItems(open.queuedRuns.value.map(numbered), excerpts)];
    // Most words of a growing answer change nothing here.
    const isSame = now.length === before.length && now.every((item, at) => isSameItem(item, before[at]!));
    return isSame ? before : now;
  });

  /** In pixels, which stay as they are while the transcript grows below them. */
  const places = shallowRef<ReadonlyMap<string, Stretch>>(new Map());
  const transcriptHeight = ref(1);
  const view = shallowRef<Stretch>({ top: 0, height: 1 });

  function measure(): void {
    const root = content.value;
    const box = root?.getBoundingClientRect();
    if (!root || !box || box.height === 0 || !shown.value) return;
    const runs = new Map([...root.children].map((child) => [child.getAttribute("data-testid"), child]));
    const next = new Map(
      items.value.flatMap(({ id, runId, kind, targetSelector }) => {
        const run = runs.get(runMark(runId));
        if (!run) return [];
        const { top, bottom } = stretchOf(run, kind, targetSelector);
        return [[id, { top: Math.round(top - box.top), height: Math.round(bottom - top) }] as const];
      }),
    );
    const isSame =
      next.size === places.value.size &&
      [...next].every(([id, { top, height }]) => {
        const before = places.value.get(id);
        return before?.top === top && before.height === height;
      });
    if (!isSame) places.value = next;
    transcriptHeight.value = box.height;
    look();
  }
  function look(): void {
    const box = content.value?.getBoundingClientRect();
    if (!box?.height || !shown.value) return;
    const top = clamp((scroll.topLine() - box.top) / box.height);
    const bottom = clamp(((footer.value?.getBoundingClientRect().top ?? box.bottom) - box.top) / box.height);
    view.value = { top, height: Math.max(0, bottom - top) };
  }

  let timer: ReturnType<typeof setTimeout> | undefined;
  const measureSoon = () => {
    timer ??= setTimeout(
      () => {
        timer = undefined;
        measure();
      },
      MEASURE_MS + MEASURE_MS_EACH * places.value.size,
    );
  };
  onScopeDispose(() => clearTimeout(timer));
  useResizeObserver([content, pane.scroller, footer], measureSoon);
  /** The newest turn has room to spare: what is in it grows for a while before the transcript does. */
  const newest = shallowRef<HTMLElement[]>([]);
  watch(
    [open.latestRunId, content],
    ([runId]) => {
      const turn = runId === null ? null : scroll.runElement(runId);
      newest.value = [...(turn?.querySelectorAll<HTMLElement>(":scope > *") ?? [])];
    },
    { flush: "post" },
  );
  useResizeObserver(newest, measureSoon);
  watch([items, shown], measureSoon, { immediate: true });
  let frame = 0;
  useEventListener(
    pane.scroller,
    "scroll",
    () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(look);
    },
    { passive: true },
  );
  onScopeDispose(() => cancelAnimationFrame(frame));

  const viewport = useViewportTracker({
    scroller: pane.scroller,
    content,
    scroll,
    active: computed(() => shown.value && pane.visible.value),
  });
  const activeItemId = computed((): string | null => {
    const { currentRunId, currentStageId, errorAtTopRunId, answerAtTopRunId, attachmentsAtTopRunId, promptAtTopRunId } =
      viewport.value;
    const candidates = [
      errorAtTopRunId && `error:${errorAtTopRunId}`,
      answerAtTopRunId && `response:${answerAtTopRunId}`,
      attachmentsAtTopRunId && `attachments:${attachmentsAtTopRunId}`,
      promptAtTopRunId && `prompt:${promptAtTopRunId}`,
      currentRunId && `prompt:${currentRunId}`,
      currentRunId && `run:${currentRunId}`,
    ];
    const stage = currentStageId && items.value.find(({ stageIds }) => stageIds?.includes(currentStageId));
    if (stage) return stage.id;
    const known = new Set(items.value.map(({ id }) => id));
    return candidates.find((id) => id && known.has(id)) || null;
  });

  return {
    expanded: readonly(expanded),
    toggle(): void {
      expanded.value = !expanded.value;
    },
    isUseful,
    shown,
    items,
    places,
    transcriptHeight: readonly(transcriptHeight),
    view,
    activeItemId,
    hiddenEntryCount: open.hiddenTimelineEntryCount,
    /** How much of the map stands for what is not drawn. */
    hiddenShare: computed(() => {
      const hidden = open.hiddenTimelineEntryCount.value;
      return hidden === 0 ? 0 : Math.min(0.3, hidden / open.timelineEntries.value.length);
    }),
    async select({ kind, runId, targetSelector, stageIds, queued }: MinimapItem): Promise<void> {
      if (queued) return openQueued(runId);
      scroll.detach();
      if (kind === "stage") {
        showStage(stageIds![0]!);
        await nextTick();
      }
      const target = content.value?.querySelector(targetSelector) ?? null;
      // A long prompt is cut off until something further down in it is scrolled to.
      if (kind === "attachments") target?.scrollIntoView({ block: "nearest" });
      const isRun = kind === "prompt" || kind === "run";
      scroll.anchorTo(isRun ? scroll.runElement(runId) : target, { hold: true });
    },
    /** Puts this place of the transcript into the middle of the view. */
    goTo(share: number, { smooth }: { smooth: boolean }): void {
      const [scroller, root] = [pane.scroller.value, content.value];
      if (!scroller || !root) return;
      const top = scroll.topLine();
      const middle = ((footer.value?.getBoundingClientRect().top ?? top) - top) / 2;
      const box = root.getBoundingClientRect();
      scroll.moveTo(scroller.scrollTop + box.top + share * box.height - top - middle, { smooth });
    },
    loadPrevious: () => scroll.addAbove(open.loadPreviousHistory),
    loadAllToStart: () => open.loadAllHistoryToStart(),
  };
}
