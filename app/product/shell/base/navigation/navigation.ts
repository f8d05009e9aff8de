import { computed, onScopeDispose, type Ref, shallowReadonly, shallowRef } from "vue";
import {
  isNavigationFailure,
  NavigationFailureType,
  type RouteLocationNormalizedLoaded,
  type Router,
} from "vue-router";
import { resolveAppPath } from "./app-paths.ts";
import { type Destination, destinationPath, LOCAL_FEATURES, parseDestination, textOf } from "./destinations.ts";
import { resolveMarkdownLink } from "./markdown-links.ts";
import { menus } from "./menus.ts";
import { isLocalSettingsSection, localSettingsSections } from "./settings-sections.ts";

/** What a link points out on its page. */
export type Focus = {
  messageCommentId?: string;
  codeCommentId?: string;
  wireframeId?: string;
  wireframeAnnotation?: string;
  /** Words to find in the thread. */
  find?: string;
};

export type NavigationLocation = {
  /** Null on a page that is no destination. */
  destination: Destination | null;
  anchor: string | null;
  focus: Focus;
  /** Changes with every navigation of the window. */
  key: string;
};

export type Navigation = ReturnType<typeof createNavigation>;

type NavigationOptions = {
  router: Router;
  /** The route that counts as the one on screen; a thread pane has its own. */
  route?: Readonly<Ref<RouteLocationNormalizedLoaded>>;
};

const FOCUS_KEYS = [
  "messageCommentId",
  "messageComment",
  "codeCommentId",
  "codeComment",
  "wireframeId",
  "wireframeAnnotation",
  "find",
];

/** Tells every component where the window is, and takes it elsewhere. */
export function createNavigation({ router, route = router.currentRoute }: NavigationOptions) {
  const location = computed((): NavigationLocation => {
    const { path, query, hash } = route.value;
    const focus = {
      messageCommentId: textOf(query, "messageCommentId") ?? textOf(query, "messageComment"),
      codeCommentId: textOf(query, "codeCommentId") ?? textOf(query, "codeComment"),
      wireframeId: textOf(query, "wireframeId"),
      wireframeAnnotation: textOf(query, "wireframeAnnotation"),
      find: textOf(query, "find"),
    };
    return {
      destination: parseDestination(path, query),
      anchor: hash.slice(1) || null,
      focus: Object.fromEntries(Object.entries(focus).filter(([, value]) => value)),
      key: router.currentRoute.value.fullPath,
    };
  });

  const pending = shallowRef<Destination | null>(null);
  const hooks = [
    router.beforeEach((to) => {
      pending.value = parseDestination(to.path, to.query);
    }),
    router.afterEach((_to, _from, failure) => {
      // A cancelled navigation gave way to a newer one, which may still be under way.
      if (!isNavigationFailure(failure, NavigationFailureType.cancelled)) pending.value = null;
    }),
    router.onError(() => {
      pending.value = null;
    }),
  ];
  onScopeDispose(() => {
    for (const remove of hooks) remove();
  }, true);

  return {
    location,
    /** Where the window is going, until it is there. */
    pending: shallowReadonly(pending),

    menus,
    settingsSections: localSettingsSections,
    features: menus.palette.filter(({ to }) => to.kind === "feature"),

    isCurrent: (destination: Destination) => isSamePlace(destination, pending.value ?? location.value.destination),

    href: (destination: Destination) => `#${destinationPath(destination)}`,

    /** The address of a place on the current page that a link points out. */
    focusHref(focus: Focus, anchor: string): string {
      const { path, query } = route.value;
      const kept = Object.fromEntries(Object.entries(query).filter(([key]) => !FOCUS_KEYS.includes(key)));
      return `#${router.resolve({ path, query: { ...kept, ...oneFocus(focus) }, hash: `#${anchor}` }).fullPath}`;
    },

    anchorHref(anchor: string): string {
      const { path, query } = route.value;
      // What was found is not to be found again from there.
      const { find: _found, ...kept } = query;
      return `#${router.resolve({ path, query: kept, hash: `#${anchor}` }).fullPath}`;
    },

    /** Whether this window has a page for the destination. */
    supports(destination: Destination): boolean {
      if (destination.kind === "feature") return LOCAL_FEATURES.includes(destination.id);
      return destination.kind !== "settings" || isLocalSettingsSection(destination.section);
    },

    resolveAppPath,
    resolveMarkdownLink,

    /** Goes to the destination; false when the window stayed where it was. */
    async navigate(destination: Destination, { replace = false } = {}): Promise<boolean> {
      const path = destinationPath(destination);
      return !(await (replace ? router.replace(path) : router.push(path)));
    },
  };
}

/** Whether a menu entry for `target` is marked while `shown` is on screen. */
function isSamePlace(target: Destination, shown: Destination | null): boolean {
  if (!shown) return false;
  if (target.kind === "threads") return shown.kind === "threads" || shown.kind === "thread";
  if (target.kind === "thread") return shown.kind === "thread" && shown.threadId === target.threadId;
  if (target.kind === "feature") return shown.kind === "feature" && shown.id === target.id;
  if (target.kind === "new-thread") return shown.kind === "new-thread";
  if (shown.kind !== "settings") return false;
  // Projects have an entry of their own; all other sections are one place, the settings.
  return shown.section === target.section || (shown.section !== "projects" && target.section !== "projects");
}

function oneFocus({ messageCommentId, codeCommentId, wireframeId, wireframeAnnotation }: Focus): Focus {
  if (messageCommentId) return { messageCommentId };
  if (codeCommentId) return { codeCommentId };
  return { ...(wireframeId && { wireframeId }), ...(wireframeAnnotation && { wireframeAnnotation }) };
}
