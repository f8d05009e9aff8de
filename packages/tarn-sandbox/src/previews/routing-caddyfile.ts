import type { PreviewTarget } from "../sandboxes/dependencies.ts";
import { SANDBOX_ERROR_PAGE } from "./error-page.ts";

type Route = PreviewTarget["routes"][number];

/** Leads each host and path to the port of its app, in Caddy's own language. */
export function routingCaddyfile(targets: readonly PreviewTarget[], routingPort: number): string {
  const routes = targets
    .flatMap((target) => target.routes)
    .sort((a, b) => a.host.localeCompare(b.host, "en") || pathOf(b).length - pathOf(a).length);
  const sites = Array.from(
    Map.groupBy(routes, ({ host }) => host),
    ([host, itsRoutes]) => block(`http://${host}:${routingPort}`, siteLines(itsRoutes)),
  );
  return [...block("", ["auto_https off"]), ...sites.flat(), ""].join("\n");
}

function siteLines(routes: readonly Route[]): string[] {
  const isProbe = block("@tarn_route_probe", ["remote_ip 127.0.0.1 ::1", "header X-Tarn-Route-Probe 1"]);
  return [
    "encode zstd gzip",
    "bind 127.0.0.1",
    ...block("route", [
      "header X-Tarn-Sandbox-Route 1",
      // Tells a program of this machine that the host is served while its app still starts.
      ...isProbe,
      "respond @tarn_route_probe 204",
      ...appLines(routes),
    ]),
    ...block("handle_errors", [
      `header Content-Type "text/html; charset=utf-8"`,
      `respond "${SANDBOX_ERROR_PAGE}" 502`,
    ]),
  ];
}

/** The longest path comes first, and the root takes what is left. A host of its own leads to one app. */
function appLines(routes: readonly Route[]): string[] {
  const paths = routes.filter(({ kind }) => kind === "path");
  const root = paths.length > 0 ? paths.find((route) => pathOf(route) === "/") : routes[0];
  const below = paths.filter((route) => route !== root && pathOf(route) !== "/");
  return [
    ...below.flatMap((route, index) => [
      `@route${index} path ${pathOf(route)} ${pathOf(route)}/*`,
      ...block(`handle @route${index}`, proxyLines(route, `r${index}`)),
    ]),
    ...(root ? block("handle", proxyLines(root, "root")) : []),
  ];
}

function pathOf(route: Route): string {
  return route.kind === "path" ? route.path : "/";
}

function proxyLines({ port, target, hmrTarget, rewriteHost }: Route, id: string): string[] {
  const common = [
    ...(rewriteHost ? [`header_up Host localhost:${port}`] : []),
    // The window shows the app in a frame, which these would forbid.
    "header_down -X-Frame-Options",
    "header_down -Content-Security-Policy",
  ];
  const app = block(`reverse_proxy ${target}`, ["header_up X-Forwarded-Proto https", ...common]);
  if (!hmrTarget) return app;
  const liveReload = block(`reverse_proxy @ws_${id} ${hmrTarget}`, common);
  return [`@ws_${id} header Connection *Upgrade*`, ...liveReload, ...app];
}

function block(head: string, lines: readonly string[]): string[] {
  return [`${head} {`.trim(), ...lines, "}"];
}
