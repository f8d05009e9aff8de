import type { AppConfig, AppRoute } from "../apps-config.ts";

export type RoutedApp = Pick<AppConfig, "name" | "port" | "routes"> & { rewriteHost?: true };

/** Which host and path lead to which port. */
export type PreviewRoute = AppRoute & { appName: string; port: number; host: string; rewriteHost?: true };

/** Why nothing answers at the preview's root, and the apps that it is about. */
export type PreviewRootGap = { kind: "unrouted" | "hosts-only"; apps: string[]; message: string };

/** The apps with a port. One without routes gets the root when nobody else wants it and no other is without. */
function withImplicitRoot<App extends RoutedApp>(apps: readonly App[]): (App & { port: number })[] {
  const listening = apps.filter((app): app is App & { port: number } => app.port !== null);
  const unrouted = listening.filter(({ routes }) => routes.length === 0);
  if (unrouted.length !== 1 || listening.some(servesRoot)) return listening;
  return listening.map((app) => (app === unrouted[0] ? { ...app, routes: [{ kind: "path", path: "/" }] } : app));
}

function servesRoot({ routes }: RoutedApp): boolean {
  return routes.some((route) => route.kind === "path" && route.path === "/");
}

function previewRouteHost(route: AppRoute, rootHost: string): string {
  if (route.kind === "prefix") return `${route.prefix}--${rootHost}`;
  return route.kind === "subdomain" ? `${route.subdomain}.${rootHost}` : rootHost;
}

/** What follows the host in the address of a route. */
export function previewRouteUrlPath(route: AppRoute): string {
  return route.kind === "path" && route.path !== "/" ? route.path : "";
}

/** Leads the hosts and paths of a sandbox's preview to its apps. One that asks for no place has a host named after it. */
export function planPreviewRoutes(apps: readonly RoutedApp[], rootHost: string): PreviewRoute[] {
  const listening = withImplicitRoot(apps);
  const taken = new Set(listening.flatMap(({ routes }) => routes.map((route) => previewRouteHost(route, rootHost))));
  const ownHost = (name: string): AppRoute[] => {
    const route: AppRoute = { kind: "prefix", prefix: hostLabelOf(name) };
    const host = previewRouteHost(route, rootHost);
    if (!route.prefix || taken.has(host)) return [];
    taken.add(host);
    return [route];
  };
  return listening.flatMap(({ name, port, routes, rewriteHost }) =>
    (routes.length > 0 ? routes : ownHost(name)).map((route) => ({
      ...route,
      appName: name,
      port,
      host: previewRouteHost(route, rootHost),
      ...(rewriteHost && { rewriteHost }),
    })),
  );
}

const HOST_LABEL_MAX = 32;

function hostLabelOf(appName: string): string {
  const label = appName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .slice(0, HOST_LABEL_MAX);
  return label.replace(/^-|-$/g, "");
}

/** Says why no app answers at the preview's root; null when one does, or none listens. */
export function previewRootGap(apps: readonly RoutedApp[]): PreviewRootGap | null {
  const listening = withImplicitRoot(apps);
  if (listening.length === 0 || listening.some(servesRoot)) return null;
  const unrouted = listening.filter(({ routes }) => routes.length === 0).map(({ name }) => name);
  if (unrouted.length > 0) {
    const names = unrouted.map((name) => `"${name}"`).join(", ");
    const message = `No app serves the preview URL: apps ${names} have a port but no routes, and with more than one such app none defaults to "/". Each has only an address of its own. Add \`routes: [{ path: / }]\` to the app the preview should open.`;
    return { kind: "unrouted", apps: unrouted, message };
  }
  const message =
    "No app serves the preview URL: every route is a `prefix:` or `subdomain:` host. Add `path: /` to the routes of the app the preview should open.";
  return { kind: "hosts-only", apps: listening.map(({ name }) => name), message };
}

/** Declines apps files that would leave the preview without any address; null when they may be saved. */
export function previewRootSaveRefusal(
  saved: readonly Pick<AppConfig, "name">[],
  projectApps: readonly (RoutedApp & Pick<AppConfig, "startup">)[],
): string | null {
  const gap = previewRootGap(projectApps.filter(({ startup }) => startup.length > 0));
  if (gap?.kind !== "unrouted" || !saved.some(({ name }) => gap.apps.includes(name))) return null;
  return `${gap.message} When the app the preview should open is in another repository, give this repository's apps \`prefix:\` routes now and that app \`path: /\` when you save its repository.`;
}

/** Each app once for each origin at which it is found. */
export function rootAppUrls(urls: readonly { app: string; url: string }[]): { app: string; url: string }[] {
  const origins = urls.map(({ app, url }) => ({ app, url: URL.parse(url)?.origin ?? url }));
  return origins.filter(({ app, url }, index) => origins.findIndex((o) => o.app === app && o.url === url) === index);
}
