import { type CSSProperties, type Ref, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";

type RunHeightsOptions = {
  latestRunId: Readonly<Ref<string | null>>;
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  runElement(runId: string): HTMLElement | null;
};

/** What a run that was never drawn is taken for. */
const UNKNOWN = 600;

/** Lets the browser skip old runs that are out of view, at the height that they had. */
export function useRunHeights({ latestRunId, streamingRunIds, runElement }: RunHeightsOptions) {
  const heights = new Map<string, number>();
  watch(
    latestRunId,
    (_latest, before) => {
      const height = before === null ? undefined : runElement(before)?.offsetHeight;
      if (before !== null && height) heights.set(before, Math.ceil(height));
    },
    { flush: "pre" },
  );
  return {
    styleOf({ id }: Pick<ConversationRun, "id">): CSSProperties | undefined {
      if (id === latestRunId.value || streamingRunIds.value.has(id)) return undefined;
      return { contentVisibility: "auto", containIntrinsicSize: `auto ${heights.get(id) ?? UNKNOWN}px` };
    },
  };
}
