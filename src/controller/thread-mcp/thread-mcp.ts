import type { ThreadMcp } from "#lib/agent-runs/payload/preparation.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Controller } from "../facade/controller.ts";
import { ContextWindows } from "../storage/history/context-windows.ts";
import type { ThreadHistory } from "../storage/history/thread-history.ts";
import { askedByPerson, askedOfRun } from "../storage/runs/asked-by-person.ts";
import type { Run } from "../storage/runs/run.ts";
import type { LocalWorkerControls } from "../storage/worker-controls.ts";
import type { LocalVideoTools } from "../video/video-tools.ts";
import { artifactRoutes } from "./artifact-routes.ts";
import { claimSteeringPrompt } from "./claim-prompt.ts";
import { Consent } from "./consent.ts";
import type { AgentDelivery } from "./delivery-routes.ts";
import { deliveryRoutes } from "./delivery-routes.ts";
import { engineRoutes } from "./engine-routes.ts";
import { forumRoutes } from "./forum-routes.ts";
import type { AgentGithub } from "./github-routes.ts";
import { githubRoutes } from "./github-routes.ts";
import { goalRoutes } from "./goal-routes.ts";
import { guidanceRoutes } from "./guidance-routes.ts";
import { historyRoutes } from "./history-routes.ts";
import { Callers } from "./host/callers.ts";
import { ThreadMcpHost } from "./host/host.ts";
import { ThreadMcpRoutes } from "./host/routes.ts";
import { ThreadMcpTokens } from "./host/tokens.ts";
import { mainThreadGuidanceRoute } from "./main-thread-guidance.ts";
import type { PreviewCommands } from "./preview/preview-commands.ts";
import { relayRoutes } from "./relay-routes.ts";
import { runArtifactRoute } from "./run-artifact.ts";
import { previewOrigins } from "./sandbox/sandbox-requests.ts";
import type { SandboxToolsOptions } from "./sandbox/sandbox-tools.ts";
import { SandboxTools } from "./sandbox/sandbox-tools.ts";
import { skillRoutes } from "./skill-routes.ts";
import { tarnRoutes } from "./tarn-routes.ts";
import { threadRoutes } from "./thread-routes.ts";
import { videoRoutes } from "./video-routes.ts";
import { viewAttachmentRoute } from "./view-attachment.ts";
import { wakeupRoutes } from "./wakeup-routes.ts";
import { wikiRoutes } from "./wiki-routes.ts";

/** Where an earlier version listened. */
const PORT_SETTING = "thread-mcp.port";

export type ThreadMcpServiceOptions = Pick<SandboxToolsOptions, "images" | "log"> & {
  controller: SandboxToolsOptions["controller"] &
    Pick<
      Controller,
      | "afterForumPost"
      | "artifacts"
      | "attachments"
      | "database"
      | "delivery"
      | "forum"
      | "forumAttachments"
      | "forumMentions"
      | "goals"
      | "holds"
      | "notifyChanged"
      | "placeSources"
      | "runMedia"
      | "runs"
      | "runServers"
      | "settings"
      | "startTarnWorkstream"
      | "submitRun"
      | "submitTarnMessage"
      | "tarn"
      | "tarnAutonomy"
      | "tarnScopes"
      | "tarnTurns"
      | "tarnWorkers"
      | "wakeups"
      | "webArtifacts"
      | "wiki"
    >;
  history: ThreadHistory;
  workerControls: LocalWorkerControls;
  previewCommands: PreviewCommands;
  /** Whoever shows the thread, or this run of it, should look again. */
  changed(threadId: string, runId?: string): void;
  publish(runId: string, event: TarnEvent): Promise<unknown>;
  /** Holds the built server script. */
  scriptsDir: string;
  /** Without it runs get no tools that deliver their work. */
  delivery?: AgentDelivery;
  /** Without it runs get no tools for their thread's pull requests. */
  github?: AgentGithub;
  /** The skills that go with a prompt. Without it runs get no tools for skills. */
  skillsFor?(prompt: string): readonly Skill[];
  /** Without it runs get no tools to make videos. */
  video?: LocalVideoTools;
  /** Looks when the next wake-up is due. Without it runs cannot set any. */
  wakeupsChanged?(): void;
  /** Runs the threads' apps. Without it runs get no tools for them. */
  sandbox?: SandboxToolsOptions["sandbox"];
  /** Stops a run of any kind. Without it Tarn has no tools to look after its workers. */
  cancelRun?(runId: string): Promise<unknown>;
  /** What the engine of a run was answered to its question with that token, once it was. */
  answered?(run: Run, token: string): string | null;
  /** Starts the sandbox of a thread again that ended under its run, or tells why that can't be. */
  reviveSandbox?(threadId: string): Promise<{ problem: string | null }>;
};

/** Lets each run use the tools of its own thread, and its engine ask for what it needs meanwhile. */
export class ThreadMcpService {
  readonly #options: ThreadMcpServiceOptions;
  readonly #tokens: ThreadMcpTokens;
  readonly #routes: ThreadMcpRoutes;
  readonly #sandboxTools: SandboxTools | null;
  #host: Promise<ThreadMcpHost | null> = Promise.resolve(null);

  constructor(options: ThreadMcpServiceOptions) {
    const { cancelRun, changed, controller, delivery, github, history, log, previewCommands, sandbox } = options;
    const { skillsFor, wakeupsChanged, workerControls } = options;
    const { attachments, database, goals, runMedia, runs } = controller;
    const pullRequests = (threadId: string) => controller.delivery.reachablePullRequests(threadId);
    this.#options = options;
    this.#tokens = new ThreadMcpTokens(database);
    this.#sandboxTools = sandbox
      ? new SandboxTools({ ...options, sandbox, consent: new Consent({ runs, answered: options.answered }) })
      : null;
    const routes = [
      ...threadRoutes({ stores: controller, changed }),
      ...engineRoutes({
        workerControls,
        previewCommands,
        claimPrompt: claimSteeringPrompt({ runs, attachments, changed, log }),
        previewOrigins: async (threadId) => (sandbox ? previewOrigins(sandbox, threadId) : []),
        reviveSandbox: options.reviveSandbox ?? (async () => ({ problem: "There are no sandboxes here." })),
      }),
      ...historyRoutes({ history, contextWindows: new ContextWindows(database) }),
      ...guidanceRoutes(),
      ...wikiRoutes(controller),
      ...forumRoutes({ controller, changed }),
      viewAttachmentRoute(controller),
      runArtifactRoute(runMedia, log),
      ...artifactRoutes(controller),
      ...goalRoutes({ goals, changed }),
      mainThreadGuidanceRoute(controller),
      ...relayRoutes(controller.runServers),
      ...(cancelRun ? tarnRoutes({ controller, cancelRun }) : []),
      ...(delivery ? deliveryRoutes(delivery) : []),
      ...(github ? githubRoutes({ github, pullRequests }) : []),
      ...(skillsFor ? skillRoutes(({ run }) => skillsFor(askedOfRun(database, run))) : []),
      ...(options.video ? videoRoutes(options.video) : []),
      ...(wakeupsChanged ? wakeupRoutes({ wakeups: controller.wakeups, changed, wakeupsChanged }) : []),
      ...(this.#sandboxTools?.routes ?? []),
    ];
    this.#routes = new ThreadMcpRoutes(routes, new Callers({ tokens: this.#tokens, runs }));
  }

  /** The tools that runs can be offered. */
  get tools(): string[] {
    return this.#routes.tools;
  }

  /** Begins to listen. Runs that start meanwhile wait for that; without it they have no such tools. */
  start(): void {
    const { log } = this.#options;
    this.#host = this.#open().catch((error) => {
      log("The loopback Thread MCP host did not start; runs go without recap, title and history tools.", error);
      return null;
    });
  }

  async close(): Promise<void> {
    await (await this.#host)?.close();
  }

  /** A run's access, with what its prompt tells of the thread. An earlier access of the run ends. */
  async grant(runId: string): Promise<ThreadMcp | null> {
    const host = await this.#host;
    if (!host) return null;
    const { controller, scriptsDir } = this.#options;
    const run = controller.runs.get(runId);
    const { threadId, promptOrigin } = run;
    return {
      serverUrl: host.url,
      token: this.#tokens.mint(runId),
      scriptsDir,
      tools: this.tools,
      latestRecap: controller.artifacts.latestRecap(threadId)?.text,
      github: controller.delivery.reachablePullRequests(threadId).length > 0,
      promptOrigin,
      latestHumanPrompt: this.#latestHumanPrompt(run),
      goal: controller.goals.live(threadId) ?? undefined,
      kind: run.kind,
    };
  }

  revoke(runId: string): void {
    this.#tokens.revoke(runId);
    this.#sandboxTools?.release(runId);
  }

  async #open(): Promise<ThreadMcpHost> {
    const { controller, log } = this.#options;
    const { dataDir } = controller.database;
    const host = await ThreadMcpHost.start((request) => this.#routes.answer(request), { dataDir, log });
    if (typeof controller.settings.get(PORT_SETTING) === "number") {
      this.#tellStrandedRuns();
      controller.settings.set(PORT_SETTING, null);
    }
    return host;
  }

  /** Engines that an earlier version started look for its port, where anybody could answer them. */
  #tellStrandedRuns(): void {
    const { controller, log, publish } = this.#options;
    const note =
      "An update has moved Tarnwick's local thread service, so this run's recap, title, history and context-archive tools cannot connect. New runs are unaffected.";
    const stranded = controller.database.sqlite
      .prepare(
        `SELECT id FROM runs
         WHERE status IN ('preparing', 'running') AND engine_dispatch_key IS NOT NULL AND parent_run_id IS NULL`,
      )
      .all() as { id: string }[];
    for (const { id } of stranded) {
      const event: TarnEvent = { kind: "status", data: { label: "Thread tools unavailable for this run", note } };
      publish(id, event).catch((error) => log(`Could not note the Thread MCP move on run ${id}.`, error));
    }
  }

  /** What the person asked for last, as a run that the application started needs to know. */
  #latestHumanPrompt({ threadId, submittedAt }: Run): { runId: string; prompt: string } | undefined {
    return askedByPerson(this.#options.controller.database, threadId).findLast(({ at }) => at <= submittedAt);
  }
}
