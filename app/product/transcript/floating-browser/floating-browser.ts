/*
 * Keeps the place and size of the floating window that shows a live browser, and supplies its
 * picture and style. The free room is computed from the thread's pane, or from the whole window
 * where there is no pane, and a change of it pulls the box back within bounds. Dragging and
 * resizing share one way of following a pointer: both remember the box at the press and compute
 * each new box from that. While maximized, the style ignores the box, and neither gesture nor room
 * changes it.
 */
import { useElementSize, useWindowSize } from "@vueuse/core";
import { computed, onScopeDispose, ref, watch } from "vue";
import type { LiveBrowserFrame } from "#shared/events/transcript-state.ts";
import { useClock } from "../../shell/base/clock.ts";
import { useThreadPane } from "../../shell/base/pane-context.ts";
import { useTranscriptPage } from "../provide-transcript.ts";
import { type Box, type Corner, heldBox, type Room, resizedBox, startBox } from "./placement.ts";

const STALE_MS = 4_000;
/**
 * A press on one of these, or inside it, doesn't start a drag.
 */
const OWN_PRESSES = "button, a, input, textarea, select, [role=button], [data-floating-browser-resize]";

/** Where the window of a live browser is, for as long as it is shown. */
export function useFloatingBrowser(frame: () => LiveBrowserFrame) {
  const pane = useThreadPane();
  const page = useTranscriptPage();
  const paneSize = useElementSize(() => pane?.root.value);
  const windowSize = useWindowSize();
  const size = pane ? paneSize : windowSize;
  // The composer's height comes from an inline style, which Vue doesn't track: it is read again
  // when a tracked value such as the pane's size changes. A missing or unreadable height counts as
  // 0.
  const room = computed(
    (): Room => ({
      width: size.width.value,
      height: size.height.value,
      left: 0,
      right: page?.coveredAtRight?.value ?? 0,
      bottom: Number.parseFloat(pane?.root.value?.style.getPropertyValue("--composer-h") ?? "") || 0,
    }),
  );

  const maximized = ref(false);
  const box = ref<Box>({ x: 0, y: 0, width: 0, height: 0 });
  watch(
    room,
    (now, before) => {
      // An element's width is 0 until it is measured. The box is placed afresh on the first real
      // width, and from then on only held within the room, so the person's own placement survives.
      if (!before?.width) box.value = startBox(now);
      else if (!maximized.value) box.value = heldBox(box.value, now);
    },
    { immediate: true },
  );

  const now = useClock();
  const life = new AbortController();
  onScopeDispose(() => life.abort());

  // Reports the whole distance since the press, not the step since the last event. A pointer that
  // went past a bound and comes back therefore meets the window where it left it.
  function follow(press: PointerEvent, move: (by: { dx: number; dy: number }) => void): void {
    press.preventDefault();
    const end = new AbortController();
    // Either the end of the press or the end of the scope removes the listeners, so a window that
    // closes in the middle of a drag leaves none behind.
    const signal = AbortSignal.any([end.signal, life.signal]);
    // A second finger must neither move the window nor end the drag of the first.
    const onlyOwn = (act: (event: PointerEvent) => void) => (event: PointerEvent) => {
      if (event.pointerId === press.pointerId) act(event);
    };
    const onMove = onlyOwn((event) => {
      event.preventDefault();
      move({ dx: event.clientX - press.clientX, dy: event.clientY - press.clientY });
    });
    window.addEventListener("pointermove", onMove, { signal });
    for (const type of ["pointerup", "pointercancel"] as const) {
      window.addEventListener(
        type,
        onlyOwn(() => end.abort()),
        { signal },
      );
    }
  }

  return {
    src: computed(() => `data:image/jpeg;base64,${frame().jpeg}`),
    stale: computed(() => now.value - frame().updatedAt > STALE_MS),
    maximized,
    style: computed(() => {
      const { left, right } = room.value;
      if (maximized.value) {
        return { left: `calc(${left}px + 5vw)`, right: `calc(${right}px + 5vw)`, top: "5vh", bottom: "5vh" };
      }
      const { x, y, width, height } = box.value;
      return { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
    }),
    /** Moves the window, unless the press is for something in it. */
    drag(event: PointerEvent): void {
      const pressed = event.target as Element;
      // Button 0 is the main button, and also what a touch reports.
      if (maximized.value || event.button !== 0 || pressed.closest(OWN_PRESSES)) return;
      const picture = pressed.closest("[data-floating-browser-frame]");
      // On the picture a touch, or a press while it is zoomed, is left alone and doesn't move the
      // window.
      if (picture && (event.pointerType === "touch" || picture.hasAttribute("data-zoomed"))) return;
      const start = box.value;
      follow(event, ({ dx, dy }) => {
        box.value = heldBox({ ...start, x: start.x + dx, y: start.y + dy }, room.value);
      });
    },
    resize(corner: Corner, event: PointerEvent): void {
      // Keeps the press from elements further out, where it could start a drag as well.
      event.stopPropagation();
      if (maximized.value) return event.preventDefault();
      const start = box.value;
      follow(event, (by) => {
        box.value = resizedBox(start, corner, by, room.value);
      });
    },
  };
}
