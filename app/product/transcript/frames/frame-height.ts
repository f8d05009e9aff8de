import { onScopeDispose, ref } from "vue";
import { useDrawn } from "../markdown/undrawn.ts";

/** A page's fonts and scripts may change its height shortly after it was first told. */
const QUIET_MS = 120;

/** The height that a framed page tells of itself. The text below waits until the page has come to rest. */
export function useFrameHeight(isGrowing: () => boolean) {
  const height = ref(0);
  const isQuiet = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  useDrawn(() => isGrowing() || isQuiet.value);
  onScopeDispose(() => clearTimeout(timer));

  return {
    height,
    /** Of a part of the page nobody knows how long it stays so high. */
    tell(value: number, { isPart = false } = {}): void {
      height.value = Math.ceil(value);
      if (isPart) return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        isQuiet.value = true;
      }, QUIET_MS);
    },
    /** What the page shows changes as a whole. */
    renew(): void {
      clearTimeout(timer);
      isQuiet.value = false;
    },
  };
}
