import type { PortMapping } from "../adapters/docker/workspace/receipt.ts";
import type { PreviewRoute, RoutedApp } from "../definition/plan/preview-routes.ts";
import { planPreviewRoutes, previewRouteUrlPath } from "../definition/plan/preview-routes.ts";
import type { PreviewTarget } from "./dependencies.ts";
import { SandboxRefused } from "./sandbox-refused.ts";

/** The last label of every preview's name: a browser takes it for this machine without asking anybody. */
const LOCAL_PREVIEW_BASE = "localhost";
const PREVIEW_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
const DOMAIN_MAX = 200;

export type PreviewApp = RoutedApp & { hmrPort: number | null };

export type PreviewSite = {
  rootHost: string;
  routes: PreviewRoute[];
  hosts: { host: string; apps: string[]; target: PreviewTarget }[];
};

/** Says why the value can't stand for a sandbox in its preview's name; null when it can. */
export function previewSubdomainProblem(value: string): string | null {
  if (!PREVIEW_LABEL.test(value))
    return `subdomain "${value}" must be one DNS label: lowercase letters, numbers and dashes, not starting or ending with a dash.`;
  if (value.includes("--"))
    return `subdomain "${value}" may not contain "--" (it separates an app's prefix from the host).`;
  return null;
}

/** Says why the previews of a project can't end in the value; null when they can. */
export function previewDomainProblem(value: string): string | null {
  const labels = value.split(".");
  if (labels.length < 2 || labels.pop() !== LOCAL_PREVIEW_BASE)
    return `domain "${value}" must end in .localhost with at least one label before it (for example shop.localhost): only .localhost names reach this machine without a hosts file.`;
  if (labels.some((label) => !PREVIEW_LABEL.test(label) || label.includes("--")))
    return `domain "${value}" must be lowercase DNS labels (letters, numbers, single dashes) separated by dots.`;
  return value.length > DOMAIN_MAX ? `domain "${value}" is too long.` : null;
}

/** The name that all names of a workspace's preview hang under. */
export function localPreviewRootHost(
  workspaceId: string,
  projectSlug = "project",
  { subdomain, domain }: { subdomain?: string; domain?: string } = {},
): string {
  if (!PREVIEW_LABEL.test(projectSlug)) throw new SandboxRefused("Invalid project preview slug.");
  const problem = (subdomain && previewSubdomainProblem(subdomain)) || (domain && previewDomainProblem(domain));
  if (problem) throw new SandboxRefused(`Invalid preview host: ${problem}`);
  const ownName = subdomain || `env-${workspaceId.slice(0, 8).toLowerCase()}`;
  return `${ownName}.${domain || `${projectSlug}.${LOCAL_PREVIEW_BASE}`}`;
}

/** Leads the hosts of a workspace's preview to the ports at which this machine reaches its apps. */
export function previewSite(
  apps: readonly PreviewApp[],
  published: readonly PortMapping[],
  rootHost: string,
): PreviewSite {
  const routes = planPreviewRoutes(apps, rootHost);
  const hostPorts = new Map(published.map(({ containerPort, hostPort }) => [containerPort, hostPort]));
  const hmrTarget = ({ appName, port }: PreviewRoute) => {
    const hmrPort = apps.find(({ name }) => name === appName)?.hmrPort ?? port;
    return hmrPort !== port && hostPorts.has(hmrPort) && `127.0.0.1:${hostPorts.get(hmrPort)}`;
  };

  const hosts = Map.groupBy(routes, ({ host }) => host);
  return {
    rootHost,
    routes,
    hosts: Array.from(hosts, ([host, itsRoutes]) => ({
      host,
      apps: [...new Set(itsRoutes.map(({ appName }) => appName))],
      target: {
        host,
        routes: itsRoutes.map((route) => {
          const hmr = hmrTarget(route);
          return {
            ...route,
            // Nothing answers at port 0, so the preview says that the app does not.
            target: `127.0.0.1:${hostPorts.get(route.port) ?? 0}`,
            ...(hmr && { hmrTarget: hmr }),
            url: `https://${host}${previewRouteUrlPath(route)}`,
          };
        }),
      },
    })),
  };
}

/** Where a browser finds the app; null while none of its hosts is served. `listenerPort` gives the port of one that is. */
export function previewAppUrl(
  { routes }: Pick<PreviewSite, "routes">,
  appName: string,
  listenerPort: (host: string) => number | null,
): string | null {
  const route = routes.find((candidate) => candidate.appName === appName && listenerPort(candidate.host) !== null);
  return route ? `https://${route.host}:${listenerPort(route.host)}${previewRouteUrlPath(route)}` : null;
}
