import { computed, type Ref, watchEffect } from "vue";
import type { AppChrome } from "../../shell/base/app-chrome.ts";
import { workspaceTool } from "../tools.ts";

/** The thickness of the line between two parts. */
export const SASH_PX = 4;
const MAP_WIDTH = 44;
const COMPACT_MAP_WIDTH = 13;
/** With less room for the conversation the window's chrome takes as little as it can. */
const ROOMY = 760;

type LayoutOptions = {
  /** The page has the width for panes and a rail beside the conversation. */
  large: Readonly<Ref<boolean>>;
  /** The width of the page, without the sidebar. */
  pageWidth: Readonly<Ref<number>>;
  railWidth: Readonly<Ref<number>>;
  gridWidth: Readonly<Ref<number>>;
  gridActive: Readonly<Ref<boolean>>;
  conversationHidden: Readonly<Ref<boolean>>;
  minimapShown: Readonly<Ref<boolean>>;
  chrome: Pick<AppChrome, "chromeCompact" | "scrollbarWidth">;
};

/** How the thread's page lays itself out beside its tools, in pixels. */
export function useWorkspaceLayoutMetrics(options: LayoutOptions) {
  const { large, pageWidth, railWidth, gridWidth, gridActive, conversationHidden, minimapShown, chrome } = options;
  const beside = computed(() => (gridActive.value ? gridWidth.value : 0));
  const occupied = computed(() => {
    if (!large.value) return 0;
    return railWidth.value + (conversationHidden.value ? 0 : beside.value);
  });
  const room = computed(() => pageWidth.value - occupied.value);
  const minimapCompact = computed(
    () => gridActive.value && room.value <= workspaceTool("conversation").minWidth + COMPACT_MAP_WIDTH,
  );
  const minimapWidthPx = computed(() => (minimapCompact.value ? COMPACT_MAP_WIDTH : MAP_WIDTH));
  const minimapRightOffsetPx = computed(() => occupied.value + chrome.scrollbarWidth.value);
  const reserve = computed(() =>
    large.value ? minimapRightOffsetPx.value + (minimapShown.value ? minimapWidthPx.value : 0) : 0,
  );

  watchEffect((onCleanup) => {
    chrome.chromeCompact.value = large.value && (gridActive.value || room.value < ROOMY);
    onCleanup(() => {
      chrome.chromeCompact.value = false;
    });
  });

  return {
    railWidthPx: railWidth,
    workspaceGridHostWidthPx: computed(() => railWidth.value + beside.value),
    /** The scroll bar of the page stays in view beside the tools. */
    hostRightPx: chrome.scrollbarWidth,
    minimapCompact,
    minimapWidthPx,
    minimapRightOffsetPx,
    /** What the page's own content keeps free at its right, beside the scroll bar. */
    transcriptRightPaddingPx: computed(() => {
      // The line between the two is all that is seen of the sash.
      const sash = beside.value > 0 && !conversationHidden.value ? SASH_PX : 0;
      return Math.max(0, reserve.value - chrome.scrollbarWidth.value - sash);
    }),
  };
}
