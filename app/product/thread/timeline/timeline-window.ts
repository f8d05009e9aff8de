import { computed, nextTick, type Ref, ref, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { sleep } from "#shared/waiting.ts";

/** A piece of the transcript in its place in time: a run, or something that the page adds. */
export type TimelineEntry<Host = unknown> =
  { kind: "run"; id: string; at: Date; run: ConversationRun } | { kind: string; id: string; at: Date; host: Host };

type TimelineWindowOptions<Host> = {
  /** Oldest first. */
  runsAsc: Readonly<Ref<readonly ConversationRun[]>>;
  hostEntries?(): readonly Extract<TimelineEntry<Host>, { host: Host }>[];
  scrollRunToTopInstant(runId: string): void;
};

const STEP = 12;

/** The newest part of a long transcript, which grows when the person asks for more. */
export function useTimelineWindow<Host = never>(options: TimelineWindowOptions<Host>) {
  const { runsAsc, hostEntries = () => [], scrollRunToTopInstant } = options;
  const timelineEntries = computed(() => {
    const runs = runsAsc.value
      .filter(({ status }) => status !== "queued")
      .map((run): TimelineEntry<Host> => ({ kind: "run", id: run.id, at: run.startedAt, run }));
    return [...runs, ...hostEntries()].sort((one, other) => one.at.getTime() - other.at.getTime());
  });
  const historyVisibleCount = ref(STEP);
  // What is in view stays there when something is added below it.
  watch(
    () => timelineEntries.value.length,
    (length, before) => {
      if (length > before && before >= historyVisibleCount.value) historyVisibleCount.value += length - before;
    },
    { flush: "sync" },
  );
  const renderedTimelineEntries = computed(() => timelineEntries.value.slice(-historyVisibleCount.value));

  return {
    timelineEntries,
    historyVisibleCount,
    renderedTimelineEntries,
    renderedParentRunIds: computed((before: readonly string[] = []): readonly string[] => {
      const ids = renderedTimelineEntries.value.flatMap((entry) => ("run" in entry ? [entry.id] : []));
      // Every run that is drawn looks at them, and looks again only when something has changed.
      return ids.length === before.length && ids.every((id, at) => id === before[at]) ? before : ids;
    }),
    hiddenTimelineEntryCount: computed(() => timelineEntries.value.length - renderedTimelineEntries.value.length),
    /** Draws as much as is needed for the entry to be there. */
    draw(entryId: string): void {
      const index = timelineEntries.value.findIndex(({ id }) => id === entryId);
      if (index >= 0)
        historyVisibleCount.value = Math.max(historyVisibleCount.value, timelineEntries.value.length - index);
    },
    loadPreviousHistory(): void {
      historyVisibleCount.value += STEP;
    },
    async loadAllHistoryToStart(): Promise<void> {
      // Drawn at once, hundreds of runs would keep the next key waiting for seconds.
      for (; historyVisibleCount.value < timelineEntries.value.length; historyVisibleCount.value += STEP)
        await sleep(0);
      historyVisibleCount.value = Math.max(STEP, timelineEntries.value.length);
      await nextTick();
      const first = runsAsc.value.find(({ status }) => status !== "queued");
      if (first) scrollRunToTopInstant(first.id);
    },
  };
}
