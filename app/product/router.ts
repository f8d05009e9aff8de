/*
 * Builds the router that maps a window's address to a page. A few pages are imported directly,
 * while others are loaded when their route is visited. Old or short addresses redirect, and
 * whatever matches nothing else ends at the not-found page, marked as absent. When asked to, it
 * also hands the finished router over to the lead for a first run.
 */
import { createRouter, createWebHashHistory, type Router, type RouterHistory } from "vue-router";
import { loadPart } from "#kit/load-part.ts";
import { leadFirstRun } from "./first-run.ts";
import { DEFAULT_SETTINGS_SECTION, localSettingsSections } from "./shell/base/navigation/settings-sections.ts";
import NotFoundPage from "./shell/base/states/not-found-page.vue";
import NewThreadPage from "./thread/new/new-thread-page.vue";
import ThreadPage from "./thread/thread-page.vue";

declare module "vue-router" {
  // Merges into vue-router's own interface, so `meta.absent` is typed wherever a route is read.
  interface RouteMeta {
    /** It tells that the window has no such page. Menus leave out what leads there. */
    absent?: true;
  }
}

type RouterOptions = {
  /** Whether the person starts the application for the first time. */
  firstRun?: () => Promise<boolean>;
};

/** Decides which page a window shows. */
export function createAppRouter(
  history: RouterHistory = createWebHashHistory(),
  { firstRun }: RouterOptions = {},
): Router {
  // vue-router ranks paths by how specific they are and not by their order here, so the fixed
  // `/settings/conversation` does not depend on standing before the pattern for sections.
  const router = createRouter({
    history,
    routes: [
      { path: "/", redirect: "/new" },
      { path: "/new", name: "new-thread", component: NewThreadPage },
      // Each thread's pane shows it.
      { path: "/thread/:threadId", name: "thread", component: ThreadPage, props: true },
      { path: "/threads", name: "threads", component: () => loadPart(() => import("./threads/threads-page.vue")) },
      {
        path: "/notifications",
        name: "notifications",
        // The function around the import matters: vue-router calls it on navigation, and the
        // page's code is not fetched before.
        component: () => loadPart(() => import("./inbox/notifications-page.vue")),
      },
      {
        path: "/templates",
        name: "templates",
        component: () => loadPart(() => import("./templates/templates-page.vue")),
      },
      {
        path: "/artifacts",
        name: "artifacts",
        component: () => loadPart(() => import("./artifacts/artifacts-page.vue")),
      },
      { path: "/skills", name: "skills", component: () => loadPart(() => import("./skills/skills-page.vue")) },
      {
        path: "/automations",
        name: "automations",
        // The address says automations, but the page holds the saved prompts.
        component: () => loadPart(() => import("./saved-prompts/saved-prompts-page.vue")),
      },
      { path: "/todos", name: "todos", component: () => loadPart(() => import("./todos/todos-page.vue")) },
      { path: "/wiki", name: "wiki", component: () => loadPart(() => import("./wiki/wiki-page.vue")) },
      { path: "/forum", name: "forum", component: () => loadPart(() => import("./forum/forum-page.vue")) },
      {
        path: "/forum/:topicId",
        name: "forum-topic",
        // With `props`, `/forum/12` hands the page `topicId` as the string "12".
        component: () => loadPart(() => import("./forum/forum-topic-page.vue")),
        props: true,
      },
      { path: "/tarn", name: "tarn", component: () => loadPart(() => import("./tarn/tarn-page.vue")) },
      { path: "/setup", name: "ai-setup", component: () => loadPart(() => import("./setup/ai-setup-page.vue")) },
      { path: "/settings", redirect: `/settings/${DEFAULT_SETTINGS_SECTION}` },
      {
        path: "/settings/conversation",
        // Passes on what follows the path: `/settings/conversation?x=1#y` becomes
        // `/settings/thread-defaults?x=1#y`.
        redirect: ({ query, hash }) => ({ path: "/settings/thread-defaults", query, hash }),
      },
      {
        path: `/settings/:section(${localSettingsSections.map(({ id }) => id).join("|")})`,
        name: "settings",
        // The path accepts just the ids of the listed sections. `/settings/billing` therefore
        // misses this route and falls through to the not-found page, unless a section of that id
        // is added.
        component: () => loadPart(() => import("./settings/settings-page.vue")),
        props: true,
      },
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
  // Without `firstRun` nothing is asked and no lead takes place. The lead needs the set-up route
  // to exist, hence the second condition.
  if (firstRun && router.hasRoute("ai-setup")) leadFirstRun(router, firstRun);
  return router;
}
