/*
 * Builds the services behind the tools that agents call and keeps them as fields for the rest of
 * the application. The worker controls, preview commands and video tools are made first, because
 * the MCP service is handed these same instances and shares their state. Much of what else it
 * needs goes in as small functions, so places, origins and sandboxes are looked up at the time of
 * a call and not when the application starts.
 */
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import type { BackgroundWork } from "../base/background-work.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import type { ThreadHistory } from "../storage/history/thread-history.ts";
import { LocalWorkerControls } from "../storage/worker-controls.ts";
import type { ActivityHub } from "../streams/activity-hub.ts";
import type { RunBus } from "../streams/run-bus.ts";
import { PreviewCommands } from "../thread-mcp/preview/preview-commands.ts";
import { previewOrigins } from "../thread-mcp/sandbox/sandbox-requests.ts";
import type { ThreadMcpServiceOptions } from "../thread-mcp/thread-mcp.ts";
import { ThreadMcpService } from "../thread-mcp/thread-mcp.ts";
import { workplaceOf } from "../thread-mcp/workplace.ts";
import type { VideoToolsOptions } from "../video/video-tools.ts";
import { LocalVideoTools } from "../video/video-tools.ts";
import { recordedPlace } from "../workspace/folders/places.ts";
import type { ContainerRuntime } from "./sandboxes/container-runtime.ts";

/**
 * `Required` makes a caller pass each of the picked options, even one that the service itself
 * would let be left out.
 */
type AgentToolsOptions = Required<
  Pick<
    ThreadMcpServiceOptions,
    "cancelRun" | "controller" | "delivery" | "github" | "scriptsDir" | "skillsFor" | "wakeupsChanged"
  >
> & {
  /**
   * Intersected with the picked `controller`, so the one object must serve both the MCP service
   * and the video tools.
   */
  controller: VideoToolsOptions["controller"];
  apiKeys: ApiKeys;
  /** Takes the place of the speech and music service's own address. */
  speechUrl: string | undefined;
  runtime: ContainerRuntime;
  history: ThreadHistory;
  bus: RunBus;
  engine: Pick<EngineHost, "answered">;
  activity: ActivityHub;
  background: BackgroundWork;
  log: Log;
};

/** What agents can ask of the application while they work, and what it tells their helpers. */
export class AgentTools {
  readonly workerControls: LocalWorkerControls;
  readonly previewCommands: PreviewCommands;
  readonly video: LocalVideoTools;
  readonly threadMcp: ThreadMcpService;

  constructor(options: AgentToolsOptions) {
    const {
      activity,
      apiKeys,
      background,
      bus,
      cancelRun,
      controller,
      delivery,
      engine,
      github,
      history,
      log,
      runtime,
      scriptsDir,
      skillsFor,
      speechUrl,
      wakeupsChanged,
    } = options;
    const { projectImages, sandboxes } = runtime;
    this.workerControls = new LocalWorkerControls(controller.database);
    this.previewCommands = new PreviewCommands({ bus, media: controller.runMedia });
    this.video = new LocalVideoTools({
      controller,
      apiKeys,
      serviceUrl: speechUrl,
      // Worked out anew for each call from the recorded place, so a thread whose place changes is
      // not served from an old one.
      workplace: (threadId) => workplaceOf(recordedPlace(controller.placeSources, threadId)),
      previews: (threadId) => previewOrigins(sandboxes, threadId),
      log,
    });
    this.threadMcp = new ThreadMcpService({
      controller,
      cancelRun,
      delivery,
      github,
      skillsFor,
      wakeupsChanged,
      history,
      workerControls: this.workerControls,
      previewCommands: this.previewCommands,
      changed: (threadId, runId) => activity.change(threadId, runId),
      publish: (runId, event) => bus.publish(runId, event),
      // An answer is looked up by run, engine generation and token together. Where the engine has
      // none, the service gets null and not undefined.
      answered: ({ id, engineGeneration }, token) => engine.answered(id, engineGeneration, token)?.text ?? null,
      scriptsDir,
      video: this.video,
      sandbox: sandboxes,
      reviveSandbox: (threadId) => runtime.reviveForRun(threadId),
      images: {
        latestBuild: (projectId) => projectImages.latestBuild(projectId),
        // Answers whether the project has images to build, not whether a build succeeded. The
        // build is tracked as background work and not awaited, so the agent's call returns while
        // it goes on.
        async rebuild(projectId) {
          const hasImages = await projectImages.hasImages(projectId);
          if (hasImages) background.track(projectImages.prebuild(projectId));
          return hasImages;
        },
      },
      log,
    });
  }
}
