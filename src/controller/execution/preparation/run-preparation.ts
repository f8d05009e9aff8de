/*
 * Turns a request for a run into the payload that its engine starts with. Roles are resolved
 * first, then the copy is given the Git repository that some roles need; if that fails, those
 * roles are reduced before anything else is derived from them. The remaining parts are then read
 * one after another and handed to buildRunPayload. Optional parts that are caught here are logged
 * and left out, while other errors reject the preparation. One instance serves many runs and
 * remembers host tools and messages between them.
 */
import type { HostToolAvailability } from "#lib/agent-engines/host-tools.ts";
import { hostSharedToolAvailability } from "#lib/agent-engines/host-tools.ts";
import type { AgentDefinition } from "#lib/agent-runs/agent-files.ts";
import { loadLocalAgentFiles } from "#lib/agent-runs/agent-files.ts";
import { buildRunPayload } from "#lib/agent-runs/payload/run-payload.ts";
import type { RunRoles } from "#lib/agent-runs/run-roles.ts";
import { localWorkerModels, resolveLocalRunRoles, withoutImplementers } from "#lib/agent-runs/run-roles.ts";
import { buildContextAgentsMd, buildFlatAgentsMd } from "#lib/agent-runs/run-sections/workspace-context.ts";
import type { Log } from "#lib/log.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { appsConfigStateOf } from "#sandbox/definition/workspace-apps-yaml.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import { PROVIDER_IDS, providerOfEngine } from "#shared/engines/engine-id.ts";
import type { Controller } from "../../facade/controller.ts";
import type { ApiRun } from "../../providers/api/prepare-run.ts";
import type { ProviderRegistry } from "../../providers/registry.ts";
import { leftBehind } from "../../workspace/copies/left-behind.ts";
import { writableRepoDirs } from "../../workspace/copies/repo-checkpoint.ts";
import { checkpointTrackedPaths } from "../../workspace/folders/tracked-files.ts";
import type { Checkpoint, Workspace } from "../../workspace/records.ts";
import type { PreparationInput, PreparedRun, ReadyModel, RunSandbox } from "../coordinator/services.ts";
import { recordAdvisorLifecycle } from "../usage/relayed-usage.ts";
import { localAppsPrompt } from "./apps-prompt.ts";
import type { ConnectedMcpOptions } from "./connected-mcp.ts";
import { connectedMcp } from "./connected-mcp.ts";
import { ensureIntegrationRepo, integrationRepoPresent } from "./integration-repo.ts";
import { missingFiles } from "./missing-files.ts";
import { runMemory } from "./run-memory.ts";
import type { RunSkills } from "./run-skills.ts";

export type RunPreparationOptions = {
  controller: Pick<
    Controller,
    | "projects"
    | "runServers"
    | "threads"
    | "usage"
    | "wiki"
    | "workspaceEnvironmentConfig"
    | "workspaces"
    | "workspaceRepoDirs"
  >;
  bus: ConnectedMcpOptions["bus"];
  registry: ProviderRegistry;
  docker: DockerRunner;
  /** Unlocks the key of a model that the person pays for. */
  apiRun(engineId: string): Promise<ApiRun>;
  /** The folders of the agents that the person defined for all projects. */
  homeAgentsDirs: readonly string[];
  skills: Pick<RunSkills, "prepare">;
  /** The environment that the run's engine will get. */
  engineEnvironment(start: { engineId: string; gate: ReadyModel; workers: ReadyModel[] }): Record<string, string>;
  log: Log;
};

/** Gathers what a run's engine is given, and puts it together. What can be done without is logged when it fails. */
export class RunPreparation {
  readonly #options: RunPreparationOptions;
  /**
   * Messages already logged, kept as long as this instance lives, so that a bad file is not
   * reported again with every run.
   */
  readonly #toldOfAgents = new Set<string>();
  /**
   * Holds promises and not results, so that runs prepared at the same time share one lookup.
   */
  readonly #hostTools = new Map<string, Promise<HostToolAvailability>>();

  constructor(options: RunPreparationOptions) {
    this.#options = options;
  }

  async prepare(input: PreparationInput, sandbox: RunSandbox | null): Promise<PreparedRun> {
    const { apiRun, bus, controller, log, skills } = this.#options;
    const engineId = input.intent.engineId ?? "";
    // These are the roles before the copy is looked at. The advisor is recorded from them, so the
    // record does not change when the repository cannot be made.
    const wanted = await this.#roles(input, engineId);
    // A run that resumes recorded it at its start.
    if (!input.resume) this.#recordAdvisor(input.runId, wanted);
    // Null when the thread has no copy. The parts that depend on the copy or its checkpoint are
    // then left undefined.
    const copy = controller.workspaces.forThread(input.threadId);
    const { gitIntegration, roles } = await this.#integration(wanted, sandbox, copy);
    // Only engines of the "api" provider need a key unlocked. No fallback exists for it: if this
    // fails, so does the preparation.
    const apiModel = providerOfEngine(engineId) === "api" ? await apiRun(engineId) : undefined;
    const { deliverySettings } = controller.threads.get(input.threadId);
    // Tools of this machine matter only when the run works in the person's folder. The workers are
    // those left after the integration step, since they shape the environment that is examined.
    const hostTools = input.target.place === "directory" ? await this.#hostToolsOf(engineId, roles.workers) : undefined;
    // Earlier files are looked for where this machine can see them: the folder itself, or the
    // host's side of the copy. With neither, none are reported as missing.
    const root = input.target.place === "directory" ? input.target.path : copy?.hostPath;
    // The input is spread first, so a part named below replaces one of the same name in it.
    const prepared = buildRunPayload({
      ...input,
      earlierFiles: root ? await missingFiles(root, input.prior ?? []) : [],
      roles,
      gitIntegration,
      apiModel,
      hostTools,
      appsPrompt: input.target.place === "sandbox" && copy ? await this.#appsPrompt(copy.id, input.apps) : undefined,
      workspaceContext: copy?.checkpoint ? this.#workspaceContext(input.threadId, copy, copy.checkpoint) : undefined,
      leftBehind: (copy?.checkpoint && leftBehind(copy.checkpoint)) ?? undefined,
      hasRepository: copy?.checkpoint ? writableRepoDirs(copy.checkpoint).length > 0 : undefined,
      skills: await skills.prepare(input.intent.prompt),
      memory: await runMemory(input.botSlug, { wiki: controller.wiki, log }),
      connectedMcp: await connectedMcp(input, { runServers: controller.runServers, bus, log }),
      ...(deliverySettings.autoCommit === false && { autoCommit: false }),
    });
    // The caller gets the workers that remain, which are the same ones the payload was built for.
    return { ...prepared, workers: roles.workers };
  }

  /** Gives the copy the repository that helpers of the run work with. Without one nobody else writes in it. */
  async #integration(roles: RunRoles<ReadyModel>, sandbox: RunSandbox | null, copy: Workspace | null) {
    const { docker, log } = this.#options;
    // A repository made for an earlier run still counts, even when this run has no role that needs
    // one. It counts only inside a sandbox.
    const gitIntegration = sandbox !== null && integrationRepoPresent(copy?.hostPath);
    const { advisor, implementerSubagent } = roles.input;
    // With neither an advisor nor implementers there is no reason to enter the container.
    if (!sandbox || !(advisor || implementerSubagent)) return { roles, gitIntegration };
    try {
      // This may be repeated for every run: where the copy already has a commit, it is left as it
      // is and the answer is "present".
      await ensureIntegrationRepo(docker, sandbox, checkpointTrackedPaths(copy?.checkpoint));
      return { roles, gitIntegration: true };
    } catch (error) {
      // When both roles were on, the message names the implementers.
      const lost = implementerSubagent
        ? "Implementer workers are off for this run"
        : "The advisor runs without workspace diffs";
      log(`${lost}: the copy could not be made a Git repository.`, error);
      // The earlier value is kept and not set to false, because a marker from before may still be
      // there although this attempt failed.
      return { roles: withoutImplementers(roles), gitIntegration };
    }
  }

  /** What the run is told of its thread's apps, and of how to have some. */
  async #appsPrompt(workspaceId: string, report: AppsReport | undefined) {
    const { controller, log } = this.#options;
    try {
      const { read } = await controller.workspaceEnvironmentConfig(workspaceId);
      // Three cases follow. Without a report but with declared apps nothing specific is said;
      // without either, the run hears how to have apps; with a report, it hears how they stand.
      const config = appsConfigStateOf(read);
      // There are some, though nobody could say how they stand.
      if (!report && config.state === "declared") return undefined;
      // A function is returned because the run's tools, and whether it has a shell, are settled
      // only while the payload is built.
      return (tools: readonly string[], abilities: { hasShell: boolean }) =>
        localAppsPrompt(report ?? null, tools, config, abilities);
    } catch (error) {
      log("A run is told nothing of its thread's apps: the apps file could not be read.", error);
      return undefined;
    }
  }

  async #roles({ installationId, runSettings }: PreparationInput, leadEngineId: string): Promise<RunRoles<ReadyModel>> {
    const { registry, log } = this.#options;
    const gate = (engineId: string) => registry.gate(engineId);
    // This is the base that the rest adds to. Whatever fails in the block below, these roles are
    // returned and the run can start.
    const roles = await resolveLocalRunRoles({ leadEngineId, installationId, settings: runSettings, gate, log });
    const agentDefinitions = await this.#homeAgents();
    // Set before the block below, so the definitions are there on each way out, also through the
    // copy made by the spread.
    if (agentDefinitions.length > 0) roles.input.agentDefinitions = agentDefinitions;
    try {
      const providers = await registry.all({ check: false });
      // Models are offered in the order of PROVIDER_IDS, whatever order the registry reports its
      // providers in.
      const options = PROVIDER_IDS.flatMap((id) => providers[id].models);
      const { models, workers } = await localWorkerModels({ leadEngineId, installationId, options, gate });
      if (models.length === 0) return roles;
      // A worker for a provider that the roles already have is not added again. If the roles hold
      // a worker of provider A and the models bring A and B, only B's is appended, and the one
      // chosen by the settings stays.
      const known = new Set(roles.workers.map(({ provider }) => provider));
      return {
        ...roles,
        input: { ...roles.input, workerModels: models },
        workers: [...roles.workers, ...workers.filter(({ provider }) => !known.has(provider))],
      };
    } catch (error) {
      log("A Task call cannot name a model in this run: the ready models could not be read.", error);
      return roles;
    }
  }

  /** Tells once of each file that is no agent. */
  #homeAgents(): Promise<AgentDefinition[]> {
    // The folders are read anew for each run, so an agent that was changed or added counts from
    // the next run on.
    return loadLocalAgentFiles(this.#options.homeAgentsDirs, "home", (message) => {
      if (!this.#toldOfAgents.has(message)) this.#options.log(message);
      this.#toldOfAgents.add(message);
    });
  }

  #recordAdvisor(runId: string, { advisorLifecycle }: RunRoles): void {
    const { controller, log } = this.#options;
    // Each entry has its own try, so one that cannot be recorded keeps neither the others nor the
    // run from going on.
    for (const entry of advisorLifecycle) {
      try {
        recordAdvisorLifecycle(controller.usage, runId, entry);
      } catch (error) {
        log("Could not record the advisor lifecycle.", error);
      }
    }
  }

  /** Which tools the run can have in the person's folder, since this machine has what they need. */
  async #hostToolsOf(engineId: string, workers: ReadyModel[]): Promise<HostToolAvailability | undefined> {
    const { registry, engineEnvironment, log } = this.#options;
    try {
      const gate = await registry.gate(engineId);
      // An engine that is not ready is no error here: the tools are left out without a message.
      if (!gate.ok) return undefined;
      const environment = engineEnvironment({ engineId, gate, workers });
      const { PATH, TARN_NODE_ENGINE_MCP_DIR, TARN_TREE_SITTER_WASM } = environment;
      // Only these three values tell environments apart, so runs that differ elsewhere share an
      // answer. As an array, each value keeps its place even when one is unset: with PATH alone
      // the key is `["/usr/bin",null,null]`.
      const key = JSON.stringify([PATH, TARN_NODE_ENGINE_MCP_DIR, TARN_TREE_SITTER_WASM]);
      const known = this.#hostTools.get(key) ?? hostSharedToolAvailability(environment);
      // Stored before it is awaited. Otherwise a second run that arrives during the wait would
      // start the same lookup again.
      this.#hostTools.set(key, known);
      return await known;
    } catch (error) {
      log(
        "The prompt names no SymbolSearch or StructuralEdit: what this run's engine builds could not be read.",
        error,
      );
      return undefined;
    }
  }

  /** Tells which repositories the workspace holds, where it holds several. */
  #workspaceContext(threadId: string, copy: Workspace, checkpoint: Checkpoint): string | undefined {
    const { projects, threads } = this.#options.controller;
    const { repos, head } = checkpoint;
    // The checkpoint's own list goes first. Only when it names no repositories are the folders
    // looked up in the copy.
    const folders = repos.length > 0 ? repos.map(({ dir }) => dir) : this.#repoDirs(copy);
    if (folders.length === 0) return undefined;
    // The folder's name also serves as the full name, as nothing else is known of the repository
    // at this point.
    const repositories = folders.map((dirName) => ({ dirName, fullName: dirName }));
    const projectName = projects.get(threads.get(threadId).projectId)?.name ?? "Project";
    // Repositories from the checkpoint are described as extras within the project's own
    // repository, unless the head is "directory". In that case, or when the folders had to be
    // looked up, they are listed side by side.
    return repos.length > 0 && head !== "directory"
      ? buildContextAgentsMd({ projectName, contextRepoFullName: projectName, extras: repositories })
      : buildFlatAgentsMd({ projectName, repos: repositories });
  }

  #repoDirs(copy: Workspace): string[] {
    // The entry "." is the workspace's root and not one folder among several. A workspace that has
    // only this one gives an empty list, and so no section.
    return this.#options.controller.workspaceRepoDirs(copy)?.filter((folder) => folder !== ".") ?? [];
  }
}
