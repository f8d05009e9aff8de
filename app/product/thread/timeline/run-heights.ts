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
  /** By their heights. With styles that are new each time, each run would be drawn again whenever one of them changes. */
  const styles = new Map<number, CSSProperties>();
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
      const height = heights.get(id) ?? UNKNOWN;
      const style = styles.get(height) ?? {
        contentVisibility: "auto",
        containIntrinsicSize: `auto ${height}px`,
        // Buttons at the end of a line reach past it, so that their words end where it does.
        overflowClipMargin: "12px",
      };
      styles.set(height, style);
      return style;
    },
  };
}
