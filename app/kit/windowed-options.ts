import { computed, nextTick, type Ref, ref } from "vue";

const PAGE = 10;
const MARGIN = 5;
/** So near an end of the list the next options are drawn. */
const EDGE_PX = 80;
const ROUNDS = 50;

/** Draws a long list a part at a time, beginning around one option and growing as the person scrolls. */
export function useWindowedOptionList<Option>(
  options: Readonly<Ref<readonly Option[]>>,
  anchorIndex: () => number,
  list: () => HTMLElement | null,
) {
  const start = ref(0);
  const end = ref(PAGE);
  let filling = false;

  function reset(): void {
    const count = options.value.length;
    const anchor = anchorIndex();
    start.value = anchor < 0 ? 0 : Math.max(0, Math.min(anchor - MARGIN, count - PAGE));
    end.value = Math.min(count, start.value + PAGE);
  }

  /** Adds options until the list reaches beyond what is in view. */
  async function fill(): Promise<void> {
    if (filling) return;
    filling = true;
    for (let round = 0; round < ROUNDS; round++) {
      await nextTick();
      const element = list();
      if (!element) break;
      const count = options.value.length;
      end.value = Math.min(end.value, count);
      const { scrollTop, scrollHeight, clientHeight } = element;
      if (end.value < count && scrollHeight - scrollTop - clientHeight < EDGE_PX) {
        end.value = Math.min(count, end.value + PAGE);
      } else if (start.value > 0 && scrollTop < EDGE_PX) {
        start.value = Math.max(0, start.value - PAGE);
        await nextTick();
        // What is in view stays where it is.
        element.scrollTop = scrollTop + element.scrollHeight - scrollHeight;
      } else break;
    }
    filling = false;
  }

  return { start, end, visible: computed(() => options.value.slice(start.value, end.value)), reset, fill };
}
