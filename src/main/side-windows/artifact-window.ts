import type { AppWindow, WindowOptions } from "#platform/types.ts";
import { isRendererOrigin } from "#shared/links/app-origin.ts";
import { artifactViewerSlug } from "#shared/links/artifact-viewer.ts";
import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import { PRODUCT_NAME, windowTitle } from "../identity/app-identity.ts";
import { openSideWindow } from "./side-window.ts";

export const ARTIFACT_WINDOW_OPTIONS: WindowOptions = {
  width: 1_100,
  height: 800,
  minWidth: 480,
  minHeight: 360,
  title: PRODUCT_NAME,
  bridge: false,
  firstClick: false,
};

export type ArtifactWindowDeps = {
  create(options: WindowOptions): AppWindow;
  /** Opens a route of the window app in an app window. */
  openApp(route: string): void;
  openExternal(url: string): void;
  hidden: boolean;
};

/** Where a link in an artifact window leads. */
type Navigation = { to: "stay" | "external" | "deny" } | { to: "app"; route: string };

const THREAD_ROUTE = /^\/thread\/[0-9a-f-]{36}(?:#comment-[0-9a-f-]{36})?$/i;

/** Shows the viewer page of an artifact in a window of its own. Null when the address is no such page. */
export function openArtifactWindow(url: string, deps: ArtifactWindowDeps): AppWindow | null {
  if (!artifactViewerSlug(url)) return null;
  /** Opens a link that leads elsewhere; true when it leads to an artifact. */
  const routesToArtifact = (target: string) => {
    const navigation = artifactWindowNavigation(target);
    if (navigation.to === "app") deps.openApp(navigation.route);
    if (navigation.to === "external") deps.openExternal(target);
    return navigation.to === "stay";
  };
  const window = openSideWindow({
    ...deps,
    url,
    window: ARTIFACT_WINDOW_OPTIONS,
    onOpenWindow(target) {
      if (routesToArtifact(target)) openArtifactWindow(target, deps);
    },
    onNavigate: routesToArtifact,
  });
  window.onPageTitle((title) => window.setTitle(windowTitle(title)));
  return window;
}

function artifactWindowNavigation(url: string): Navigation {
  if (artifactViewerSlug(url)) return { to: "stay" };
  const route = appRouteOf(url);
  if (route) return { to: "app", route };
  return { to: isAllowedExternalUrl(url) ? "external" : "deny" };
}

/** The thread, and the comment in it, that an address of the window app's page leads to. */
function appRouteOf(url: string): string | null {
  if (!isRendererOrigin(url)) return null;
  const { pathname, hash } = new URL(url);
  const route = hash.slice(1);
  return pathname === "/index.html" && THREAD_ROUTE.test(route) ? route : null;
}
