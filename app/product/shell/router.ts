import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import NewThreadPage from "../thread/new/new-thread-page.vue";
import ThreadPage from "../thread/thread-page.vue";
import NotFoundPage from "./states/not-found-page.vue";

declare module "vue-router" {
  interface RouteMeta {
    /** It tells that the window has no such page. Menus leave out what leads there. */
    absent?: true;
  }
}

/** Decides which page a window shows. */
export function createAppRouter(history: RouterHistory = createWebHashHistory()): Router {
  return createRouter({
    history,
    routes: [
      { path: "/", redirect: "/new" },
      { path: "/new", name: "new-thread", component: NewThreadPage },
      // Each thread's pane shows it.
      { path: "/thread/:threadId", name: "thread", component: ThreadPage, props: true },
      {
        path: "/feature/:id",
        name: "cloud-only",
        component: NotFoundPage,
        props: { cloudOnly: true },
        meta: { absent: true },
      },
      { path: "/:pathMatch(.*)*", name: "not-found", component: NotFoundPage, meta: { absent: true } },
    ],
  });
}
