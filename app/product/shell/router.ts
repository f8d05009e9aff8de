import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import StartPage from "./start/start-page.vue";

/** Decides which page a window shows. */
export function createAppRouter(history: RouterHistory = createWebHashHistory()): Router {
  return createRouter({
    history,
    routes: [
      { path: "/", redirect: "/new" },
      { path: "/new", name: "new-thread", component: StartPage },
      { path: "/:pathMatch(.*)*", redirect: "/new" },
    ],
  });
}
