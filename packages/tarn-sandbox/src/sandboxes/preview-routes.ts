import type { EnvironmentApp } from "#ipc/environment.ts";
import { hostUrlSchema } from "#ipc/environment.ts";
import { cutText } from "#shared/cut-text.ts";
import { ENVIRONMENT_LIMITS } from "#shared/sandbox/environment-limits.ts";
import type { PortMapping } from "../adapters/docker/workspace/receipt.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import { reasonOf } from "../failure-text.ts";
import type { PreviewTarget, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { PreviewSite } from "./preview-site.ts";
import { localPreviewRootHost, previewAppUrl, previewSite } from "./preview-site.ts";

type RoutedPlan = Pick<EnvironmentPlan, "apps">;

const LIVE: readonly EnvironmentApp["status"][] = ["starting", "up", "unhealthy"];

/** Keeps what the preview server serves in step with the apps of the workspaces. */
export class PreviewRoutes {
  readonly #context: EngineContext;
  readonly #isCurrent: (workspaceId: string, generation: number) => boolean;
  /** The last failure that was told. The same one comes with every read of a status. */
  #told = "";
  /** Why the server could not serve what it was last asked to; null once it does. */
  failure: string | null = null;

  constructor(options: {
    context: EngineContext;
    /** Whether nothing was started or stopped in the workspace since that generation. */
    isCurrent(workspaceId: string, generation: number): boolean;
  }) {
    this.#context = options.context;
    this.#isCurrent = options.isCurrent;
  }

  /**
   * Serves the hosts whose apps live, and gives the entries of these apps their preview's address. An app whose preview
   * cannot be served keeps the address that it has. For a generation that is over it changes nothing that is served.
   */
  async reconcileSite(
    workspace: SandboxWorkspace,
    plan: RoutedPlan,
    published: readonly PortMapping[],
    entries: readonly EnvironmentApp[],
    generation: number,
  ): Promise<void> {
    const { containers, previews } = this.#context.deps;
    const server = previews?.server;
    if (!server) return;
    const isCurrent = () => this.#isCurrent(workspace.id, generation);
    const tell = (error: unknown) => this.#tell(error);
    const isRunning = containers.workspace.receipt(workspace.id)?.phase === "running";
    // While the sandbox sleeps, another program may have its ports on this machine.
    const site = await this.#site(workspace, plan, isRunning ? published : []).catch(tell);
    if (!site) return;

    const live = new Set(entries.filter(({ status }) => LIVE.includes(status)).map(({ name }) => name));
    const registered = new Set(server.keys(keyOf(workspace, "")));
    const served: string[] = [];
    const ports = new Map<string, number>();
    for (const { host, apps, target } of site.hosts) {
      const key = keyOf(workspace, host);
      const isLive = apps.some((app) => live.has(app));
      // Every change of the hosts cuts the live connections of all previews, and one that stays can tell what is wrong.
      const serves = isLive || registered.has(key);
      const change = () => (serves ? this.#serve(key, target) : server.release(key)).catch(tell);
      const port = isCurrent() ? await change() : registered.has(key) && server.port;
      if (port) served.push(host);
      if (port && isLive) ports.set(host, port);
    }
    const planned = new Set(site.hosts.map(({ host }) => keyOf(workspace, host)));
    for (const key of registered) if (!planned.has(key) && isCurrent()) await server.release(key).catch(tell);

    complete(entries, site, ports, server.notice);
    if (isCurrent()) await this.#tellContainer(workspace, served).catch(tell);
  }

  /**
   * Serves the workspace's preview, whether its apps run or not. Null when nothing would answer at its root; it fails
   * when that cannot be served.
   */
  async previewOrigin(workspace: SandboxWorkspace, plan: RoutedPlan): Promise<string | null> {
    const { containers, previews } = this.#context.deps;
    const published = containers.workspace.receipt(workspace.id)?.receipt.ports ?? [];
    if (!previews || published.length === 0) return null;
    const tell = (error: unknown) => this.#tell(error);
    const { hosts, rootHost } = await this.#site(workspace, plan, published);
    if (!hosts.some(({ host }) => host === rootHost)) return null;

    let origin: string | null = null;
    const served: string[] = [];
    for (const { host, target } of hosts) {
      const ensuring = this.#serve(keyOf(workspace, host), target);
      const port = await (host === rootHost ? ensuring : ensuring.catch(tell));
      if (port) served.push(host);
      if (port && host === rootHost) origin = `https://${host}:${port}`;
    }
    await this.#tellContainer(workspace, served).catch(tell);
    return origin;
  }

  async #serve(key: string, target: PreviewTarget): Promise<number | null> {
    try {
      const port = await this.#context.deps.previews!.server.ensure(key, target);
      this.failure = null;
      return port;
    } catch (error) {
      this.failure = reasonOf(error);
      throw error;
    }
  }

  previewRootHost(workspaceId: string): string {
    const projectId = this.#context.projectOfWorkspace(workspaceId);
    const slug = projectId && this.#context.deps.previews?.projectSlug(projectId);
    return localPreviewRootHost(workspaceId, slug || undefined);
  }

  async #site(workspace: SandboxWorkspace, plan: RoutedPlan, published: readonly PortMapping[]): Promise<PreviewSite> {
    const apps = await this.#context.presentApps(workspace, plan.apps);
    return previewSite(apps, published, this.previewRootHost(workspace.id));
  }

  async #tellContainer(workspace: SandboxWorkspace, hosts: readonly string[]): Promise<void> {
    const { previews } = this.#context.deps;
    if (!previews?.sandbox) return;
    const running = await this.#context.runningTarget(workspace.id);
    if (typeof running === "object") await previews.sandbox(running.target, hosts);
  }

  #tell(error: unknown): void {
    const line = `Could not bring a preview up to date: ${reasonOf(error)}`;
    if (line !== this.#told) this.#context.log(line);
    this.#told = line;
  }
}

/** What the server knows a host of the workspace by. */
function keyOf({ id }: SandboxWorkspace, host: string): string {
  return `${id}:${host}`;
}

function complete(
  entries: readonly EnvironmentApp[],
  site: PreviewSite,
  ports: ReadonlyMap<string, number>,
  notice: string | null,
): void {
  for (const entry of entries) {
    const url = previewAppUrl(site, entry.name, (host) => ports.get(host) ?? null);
    // A path may hold what no address in a status can.
    if (!hostUrlSchema.safeParse(url).success) continue;
    entry.hostUrl = url;
    if (notice) entry.note = cutText(entry.note ? `${entry.note} ${notice}` : notice, ENVIRONMENT_LIMITS.note);
  }
}
