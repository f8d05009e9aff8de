import { computed, type Ref, shallowReactive, watch } from "vue";
import type { RouteLocationNormalizedLoaded, Router } from "vue-router";

export type PaneRoute = {
  /** For components that ask for the current route. */
  reactive: RouteLocationNormalizedLoaded;
  ref: Readonly<Ref<RouteLocationNormalizedLoaded>>;
};

/** The route of one thread's pane. It follows the window's while that names the thread, and else stays as it was. */
export function usePaneRoute(router: Router, threadId: string): PaneRoute {
  const start = router.resolve(`/thread/${encodeURIComponent(threadId)}`);
  const route = shallowReactive({ ...start } as RouteLocationNormalizedLoaded);
  watch(
    router.currentRoute,
    (window) => {
      if (window.name === "thread" && window.params["threadId"] === threadId) Object.assign(route, window);
    },
    { immediate: true },
  );
  return { reactive: route, ref: computed(() => ({ ...route })) };
}
