import type { PreviewTarget } from "../sandboxes/dependencies.ts";

type Route = PreviewTarget["routes"][number];

/** What live reload with a connection of its own speaks, where it can be told apart from what the app itself speaks. */
const LIVE_RELOAD = /\bvite-(?:hmr|ping)\b/;

/** The route that a host's path belongs to: that with the longest path. A host of its own leads to one app. */
export function routeOf(routes: readonly Route[], path: string): Route | undefined {
  const asked = `${path.toLowerCase()}/`;
  const paths = routes.flatMap((route) => (route.kind === "path" ? [route] : []));
  if (paths.length === 0) return routes[0];
  return paths
    .filter((route) => route.path === "/" || asked.startsWith(`${route.path.toLowerCase()}/`))
    .sort((a, b) => b.path.length - a.path.length)[0];
}

/** Tells the WebSockets of apps from those of their live reload, where that listens at a port of its own. */
export class SocketAddresses {
  /** The live reload that is known by its protocol. What else asks for a WebSocket there is the app's own. */
  readonly #known = new Set<string>();

  addressFor({ host, target, hmrTarget }: Route, protocol = ""): string {
    if (hmrTarget === undefined) return target;
    const liveReload = `${host} ${hmrTarget}`;
    const isLiveReload = LIVE_RELOAD.test(protocol);
    if (isLiveReload) this.#known.add(liveReload);
    return isLiveReload || !this.#known.has(liveReload) ? hmrTarget : target;
  }
}
