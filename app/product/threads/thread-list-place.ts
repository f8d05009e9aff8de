import { until } from "@vueuse/core";
import { nextTick } from "vue";
import { onBeforeRouteLeave } from "vue-router";
import { PAGE, type useThreadListPages } from "./thread-list-pages.ts";

type Place = { listed: number; top: number };

/** The window's history keeps how far the person was in the list, and the way back leads there. */
export function useListPlace(scroller: () => HTMLElement | null, pages: ReturnType<typeof useThreadListPages>): void {
  const { threads, threadsPending, loadMoreThreads } = pages;
  const left: Place | undefined = history.state?.threadList;

  onBeforeRouteLeave(() => {
    const place: Place = { listed: threads.value.length, top: scroller()?.scrollTop ?? 0 };
    // After a step back this is the other page's entry already, which has no use for it.
    history.replaceState({ ...history.state, threadList: place }, "");
  });

  async function comeBack({ listed, top }: Place): Promise<void> {
    await until(threadsPending).toBe(false);
    for (let rest = listed - threads.value.length; rest > 0; rest -= PAGE) await loadMoreThreads();
    await nextTick();
    scroller()?.scrollTo({ top });
  }
  if (left) void comeBack(left);
}
