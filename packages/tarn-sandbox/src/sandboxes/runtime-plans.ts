import type { EnvironmentStatus } from "#ipc/environment.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import { presetInput } from "../definition/plan/declared-plan.ts";
import type { DeclaredRepo, PresetInput } from "../definition/plan/declared-repo.ts";
import type { Env } from "../definition/plan/env-layers.ts";
import { type EnvironmentPlan, environmentPlan, type RuntimePlan } from "../definition/plan/environment-plan.ts";
import { expandPresets } from "../definition/plan/expand-presets.ts";
import { repoKey } from "../definition/plan/workspace-places.ts";
import { reasonOf } from "../failure-text.ts";
import { localDomainEnv } from "../previews/domain-env.ts";
import type { BoundSecrets } from "../secrets/bound-secrets.ts";
import { secretSourcesOf } from "../secrets/bound-secrets.ts";
import type { DeclaredServices, LaunchSecrets, SandboxWorkspace, SecretStanding } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";

/** A declared secret as the status of an environment shows it. */
export type SecretStatus = NonNullable<Extract<EnvironmentStatus, { state: "ready" }>["secrets"]>[number];

/** Knows under which address a workspace's previews are served. */
type PreviewOrigins = { previewOrigin(workspace: SandboxWorkspace, plan: EnvironmentPlan): Promise<string | null> };

/** Fills in what a plan cannot know before its sandbox runs: addresses, secrets, and a preset's keys. */
export class RuntimePlans {
  readonly #context: EngineContext;
  readonly #routes: PreviewOrigins;
  /** What the stores of secrets answered last, which holds while they don't answer. */
  readonly #saved = new Map<string, LaunchSecrets["env"]>();
  readonly #bound = new Map<string, { values: BoundSecrets; wanted: string }>();

  constructor({ context, routes }: { context: EngineContext; routes: PreviewOrigins }) {
    this.#context = context;
    this.#routes = routes;
  }

  /** What the declared preset derives its keys from; null without a preset. Only then is the key store asked. */
  async presetSecret(workspaceId: string, { services }: DeclaredServices): Promise<PresetInput | null> {
    return presetInput(services, async () => {
      const projectId = this.#context.projectOfWorkspace(workspaceId);
      return (projectId !== null && (await this.#context.deps.presets?.secret(projectId))) || null;
    });
  }

  /** The declared secrets, and whether each has a value; never a value. */
  secretStatus(workspace: SandboxWorkspace, { secrets: declared }: Pick<EnvironmentPlan, "secrets">): SecretStatus[] {
    const { sandboxes, secrets } = this.#context.deps;
    const sandboxId = sandboxes.sandboxOfWorkspace(workspace.id);
    const projectId = this.#context.projectOfWorkspace(workspace.id);
    if (!sandboxId || !projectId) return [];
    const standings = secrets?.saved?.status(projectId, sandboxId, declared) ?? declared.flatMap(withoutValues);
    return standings.map(({ threadValue, ...secret }) => ({ ...secret, sandboxValue: threadValue }));
  }

  /** The values that were saved for the apps. It never fails: they start with the last that could be read, or without. */
  async secretsForLaunch(sandboxId: string, { shells }: Pick<RuntimePlan, "shells">): Promise<LaunchSecrets> {
    const { sandboxes, secrets } = this.#context.deps;
    if (!secrets?.saved) return { env: {}, notices: [] };
    const apps = shells.apps.filter(({ routingOnly }) => !routingOnly);
    const receivers = apps.map(({ name, repoDir }) => ({ name, repo: repoKey(repoDir) }));
    let answer: LaunchSecrets;
    try {
      answer = await secrets.saved.forLaunch(sandboxes.projectOf(sandboxId), sandboxId, receivers);
    } catch {
      const notices = ["The saved secrets could not be read, so the apps started without them."];
      answer = { env: {}, notices, unread: true };
    }
    if (!answer.unread) this.#saved.set(sandboxId, answer.env);
    const last = answer.unread && this.#saved.get(sandboxId);
    return last ? { env: stillSaved(last, answer.saved), notices: [], unread: true } : answer;
  }

  /** Brings the files and services of a preset up to date in a running container. */
  async syncManaged(
    workspace: SandboxWorkspace,
    target: ContainerTarget,
    plan: EnvironmentPlan,
    runtimePlan?: RuntimePlan,
  ): Promise<void> {
    const sync = this.#context.deps.presets?.sync;
    if (!sync) return;
    const { id: workspaceId, hostPath } = workspace;
    await sync.prepare({ ...target, workspaceId, hostPath }, runtimePlan ?? (await this.runtimePlan(workspace, plan)));
  }

  /** The plan as the workspace's apps and shells run with it. Asking for it serves the workspace's previews. */
  async runtimePlan(workspace: SandboxWorkspace, plan: EnvironmentPlan): Promise<RuntimePlan> {
    const { origin, notice } = await this.#preview(workspace, plan);
    const served = notice ? { ...plan, notices: [...(plan.notices ?? []), notice] } : plan;
    const domain = origin === null ? undefined : localDomainEnv(origin);
    const isBound = plan.secretSources.length > 0 && this.#context.deps.secrets?.sources !== undefined;
    if (!domain && !isBound) return served;

    const services = plan.declared.flatMap(({ config }) => config.services);
    const secret = await this.presetSecret(workspace.id, { services });
    const preset = secret && domain && !("refused" in secret) ? { ...secret, injected: domain } : secret;
    const { repos } = expandPresets(plan.declared, preset, () => undefined);
    const bound = isBound ? await this.#boundSecrets(workspace.id, repos, domain ?? {}) : { notices: [] };
    if (!domain && !bound.values && bound.notices.length === 0) return served;

    const runtimePlan: RuntimePlan = environmentPlan(plan.declared, {
      preset,
      ...(domain && { domain }),
      ...(bound.values && { secretValues: bound.values }),
    });
    const notices = [...(runtimePlan.notices ?? []), ...(notice ? [notice] : []), ...bound.notices];
    return {
      ...runtimePlan,
      unknown: plan.unknown || runtimePlan.unknown || (bound.unread ?? false),
      ...(domain && { domain }),
      ...(notices.length > 0 && { notices }),
      ...(bound.notices.length > 0 && { secretSourceNotices: bound.notices }),
    };
  }

  /** Apps also start without a preview, and are then reached at their own ports. */
  async #preview(
    workspace: SandboxWorkspace,
    plan: EnvironmentPlan,
  ): Promise<{ origin: string | null; notice?: string }> {
    try {
      return { origin: await this.#routes.previewOrigin(workspace, plan) };
    } catch (error) {
      return { origin: null, notice: `The apps have no preview address: ${reasonOf(error)}` };
    }
  }

  /** The values that the apps files bind to items of outside sources. */
  async #boundSecrets(
    workspaceId: string,
    repos: readonly DeclaredRepo[],
    injected: Env,
  ): Promise<{ values?: BoundSecrets; notices: string[]; unread?: boolean }> {
    const sources = this.#context.deps.secrets?.sources;
    const projectId = this.#context.projectOfWorkspace(workspaceId);
    if (!sources || !projectId) return { notices: [] };
    const wanted = JSON.stringify([sources.access(projectId), repos.flatMap(secretSourcesOf).map(bindingOf)]);
    try {
      const named = repos.map(({ dir, config }) => ({
        key: repoKey(dir),
        name: dir ?? sources.repoName(projectId),
        config,
      }));
      const values = await sources.resolve(projectId, named, injected);
      this.#bound.set(workspaceId, { values, wanted });
      return { values, notices: [] };
    } catch (error) {
      const notices = [`Secrets not loaded: ${error instanceof Error ? error.message : "error"}`];
      if (sources.access(projectId) === null || sources.hasAnswered?.(error)) return { notices };
      const last = this.#bound.get(workspaceId);
      return last?.wanted === wanted ? { values: last.values, notices } : { notices, unread: true };
    }
  }
}

function bindingOf({ repo, app, binding }: ReturnType<typeof secretSourcesOf<DeclaredRepo>>[number]) {
  return [repo.dir, app?.name, binding];
}

/** The person may have deleted one since it was read. */
function stillSaved(env: LaunchSecrets["env"], saved: LaunchSecrets["saved"]): LaunchSecrets["env"] {
  if (!saved) return env;
  const kept = (app: string, values: Env) =>
    Object.fromEntries(Object.entries(values).filter(([name]) => saved[app]?.includes(name)));
  return Object.fromEntries(Object.entries(env).map(([app, values]) => [app, kept(app, values)]));
}

function withoutValues({ repo, secrets, apps }: EnvironmentPlan["secrets"][number]): SecretStanding[] {
  const standing = (app: string | null, [name, hint]: [string, string | null]) => ({
    ...(repo !== "." && { repo }),
    app,
    name,
    hint,
    projectValue: false,
    threadValue: false,
  });
  return [
    ...Object.entries(secrets).map((secret) => standing(null, secret)),
    ...apps.flatMap((app) => Object.entries(app.secrets).map((secret) => standing(app.name, secret))),
  ];
}
