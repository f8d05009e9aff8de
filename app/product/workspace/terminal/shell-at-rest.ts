import { useIntervalFn } from "@vueuse/core";
import { type Ref, readonly, ref, watch } from "vue";

const LOOK_MS = 15_000;
/** After how long out of sight a shell is not expected to be needed again, as its sandbox is not. */
const FORGOTTEN_MS = 15 * 60_000;

type ShellAtRestOptions = {
  isInView(): boolean;
  isOpen(): boolean;
  isAtWork(): Promise<boolean>;
  /** Nobody came back to a shell that only waits for a command. */
  onForgotten(): void;
};

/**
 * Whether a shell that is out of sight only waits for a command. The first look comes a while after it left: a shell that
 * still starts has yet to begin what was typed.
 */
export function useShellAtRest({
  isInView,
  isOpen,
  isAtWork,
  onForgotten,
}: ShellAtRestOptions): Readonly<Ref<boolean>> {
  const atRest = ref(false);
  let since = 0;

  async function look(): Promise<void> {
    if (!isOpen()) return;
    const rests = !(await isAtWork());
    if (isInView()) return;
    if (!rests || !atRest.value) since = Date.now();
    atRest.value = rests;
    if (rests && Date.now() - since >= FORGOTTEN_MS) onForgotten();
  }

  const { pause, resume } = useIntervalFn(look, LOOK_MS, { immediate: false });
  watch(
    isInView,
    (inView) => {
      atRest.value = false;
      if (inView) pause();
      else resume();
    },
    { immediate: true },
  );
  return readonly(atRest);
}
