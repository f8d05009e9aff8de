import { computed, onScopeDispose, type Ref, shallowRef, watch } from "vue";
import { createTextStops } from "./text-stops.ts";
import { loadTypesetter, typesetter } from "./typesetter.ts";
import type { Undrawn } from "./undrawn.ts";

/** What takes longer, or never comes, holds up no text. */
const LONGEST_MS = 2_000;

type HoldOptions = {
  /** More of the text may come. */
  streaming: Readonly<Ref<boolean>>;
  undrawn: Undrawn;
  /** The text is to be seen as far as it was given out. */
  isShown(): boolean;
};

/**
 * Gives out a growing text only as far as it can stay in its place: what follows a drawing waits until that stands. The
 * first text is all given out at once.
 */
export function useTextHold(source: Readonly<Ref<string>>, { streaming, undrawn, isShown }: HoldOptions) {
  const stop = shallowRef<number | null>(null);
  const isTypesetterDue = shallowRef(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Has taken too long already. */
  let late: ReadonlySet<symbol> = new Set();
  let hasAsked = false;
  let grows = streaming.value;

  const stops = createTextStops({
    awaitsTypesetter() {
      if (hasAsked || typesetter.value) return false;
      hasAsked = isTypesetterDue.value = true;
      const end = () => {
        isTypesetterDue.value = false;
      };
      loadTypesetter().then(end, end);
      return true;
    },
  });
  stops.skip(source.value);

  watch(
    streaming,
    (isStreaming) => {
      grows ||= isStreaming;
    },
    { flush: "sync" },
  );
  // At once, so that no frame shows more.
  watch(
    source,
    (text, before) => {
      if (grows && text.startsWith(before)) {
        stop.value ??= stops.next(text);
      } else {
        stops.skip(text);
        stop.value = null;
      }
    },
    { flush: "sync" },
  );

  const goOn = () => {
    stop.value = stops.next(source.value);
  };
  const waits = computed(() => stop.value !== null && isShown());
  watch([stop, waits], () => {
    clearTimeout(timer);
    if (!waits.value) return;
    timer = setTimeout(() => {
      late = new Set(undrawn);
      isTypesetterDue.value = false;
      goOn();
    }, LONGEST_MS);
  });
  // Once the page is drawn up to there: by then everything in it has said whether it stands.
  watch(
    [stop, waits, isTypesetterDue, () => [...undrawn]],
    () => {
      if (waits.value && !isTypesetterDue.value && [...undrawn].every((drawing) => late.has(drawing))) goOn();
    },
    { flush: "post" },
  );
  onScopeDispose(() => clearTimeout(timer));

  return {
    text: computed(() => (stop.value === null ? source.value : source.value.slice(0, stop.value))),
    /** There is more text than was given out. */
    isHeld: computed(() => stop.value !== null),
  };
}
