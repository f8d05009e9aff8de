import { useEventListener } from "@vueuse/core";
import { type Ref, readonly, ref } from "vue";

/** What the browser tells of a title bar that the page draws itself; without one the window has a bar of its own. */
type TitleBar = EventTarget & { getTitlebarAreaRect(): DOMRect };

/** The pixels at the window's top left that its own buttons take; none in full screen. */
export function useWindowButtonsWidth(): Readonly<Ref<number>> {
  const titleBar = (navigator as { windowControlsOverlay?: TitleBar }).windowControlsOverlay;
  const width = ref(0);
  const measure = () => {
    width.value = titleBar?.getTitlebarAreaRect().x ?? 0;
  };
  measure();
  useEventListener(titleBar, "geometrychange", measure);
  return readonly(width);
}
