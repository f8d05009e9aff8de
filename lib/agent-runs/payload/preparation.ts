import type { HostToolAvailability } from "#lib/agent-engines/host-tools.ts";
import type { HistoryContext, HistoryRun } from "#lib/agent-runs/history/select-runs.ts";
import type { RunRoles } from "#lib/agent-runs/run-roles.ts";
import type { PromptGoal } from "#lib/agent-runs/run-sections/goal-section.ts";
import type { PromptOrigin } from "#lib/agent-runs/run-sections/thread-run-context.ts";
import type { ModelRow } from "#lib/ai-models/model-row.ts";
import type { McpConfig } from "#lib/mcp/thread-mcp-config.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import type { PreviewPromptContext } from "#shared/preview-browser.ts";
import type { ModelSpeed, ReasoningLevel } from "#shared/product/model-effort.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import type { TargetFolder } from "./environment-text.ts";

/** Where the run works: the person's own folder, or the container of the thread's copy. */
export type RunTarget =
  ({ place: "directory"; shellEnv?: Record<string, string> } & TargetFolder) | { place: "sandbox"; container: string };

/** The run's access to its thread's tools, and what these tell of the thread. */
export type ThreadMcp = {
  /** The application's socket, as the address of a file. */
  serverUrl: string;
  token: string;
  /** Holds the built server script. */
  scriptsDir: string;
  /** Those that the application can answer. */
  tools: readonly string[];
  latestRecap?: string | undefined;
  github?: boolean;
  promptOrigin?: PromptOrigin | undefined;
  latestHumanPrompt?: { runId: string; prompt: string } | undefined;
  goal?: PromptGoal | undefined;
  kind?: RunKind;
};

/** The API key of an API model; it is held for the payload only. */
export type ApiRun = { row: ModelRow; credential: { kind: "api-key"; apiKey: string; baseUrl?: string | undefined } };

/** How the thread's apps and services stand. */
export type AppsFacts = {
  apps: readonly { status: string; hostUrl?: string | null | undefined }[];
  services: readonly { kind: string | null }[];
};

/** How to deal with the apps, and how they stand just now. */
export type AppsPrompt = { instructions: string; state: string };

/** Everything that is known of a run when its engine's work is put together. */
export type PreparationInput = {
  runId: string;
  threadId: string;
  installationId: string;
  intent: {
    engineId?: string | null | undefined;
    prompt: string;
    mode?: string | undefined;
    reasoningLevel?: ReasoningLevel | undefined;
    speed?: ModelSpeed | undefined;
    previewContext?: PreviewPromptContext | undefined;
  };
  threadMode?: string | null | undefined;
  /** Already decided: it wins over the intent. */
  mode?: string | undefined;
  modeSource?: string | undefined;
  target: RunTarget;
  roles: Pick<RunRoles, "input">;

  localModel?: { contextWindow: number; vision: boolean } | undefined;
  apiModel?: ApiRun | undefined;
  prior?: readonly HistoryRun[] | undefined;
  historyContext?: HistoryContext | undefined;
  attachments?: readonly object[] | undefined;
  /** The files of earlier prompts that the workspace lacks. */
  earlierFiles?: readonly { path: string; url: string }[] | undefined;
  resume?: object | undefined;

  /** Nobody can answer questions. */
  unattended?: boolean | undefined;
  /** The agent that the run speaks as, if it is no ordinary run. */
  botSlug?: string | undefined;
  runSettings?: ThreadRunSettings | null | undefined;
  /** Delivery waits for explicit requests. */
  manualGit?: boolean | undefined;
  /** False when nothing is to be committed after the run. */
  autoCommit?: boolean | undefined;
  /** False when the folder that the thread's copy was made from holds no repository, so that nothing can be committed. */
  hasRepository?: boolean | undefined;
  /** The thread's copy has the repository from which workers cut their work trees. */
  gitIntegration?: boolean | undefined;
  /** What came into the thread's copy from the project since its last run. */
  projectNews?: string | undefined;
  /** The thread's copy was made anew since its last run. */
  copyRenewed?: boolean | undefined;
  /** For what its agent had itself woken, which the person's prompt has ended. */
  endedWait?: string | undefined;
  /** What the person's folder has and the thread's copy of it lacks. */
  leftBehind?: string | undefined;
  /** Which repositories the workspace holds. */
  workspaceContext?: string | undefined;
  hostTools?: HostToolAvailability | undefined;

  threadMcp?: ThreadMcp | undefined;
  connectedMcp?: McpConfig | undefined;
  apps?: AppsFacts | undefined;
  /** What the run is told of the thread's apps, given the names of its tools, and whether its shell is beside them. */
  appsPrompt?: ((tools: readonly string[], abilities: { hasShell: boolean }) => AppsPrompt) | undefined;
  /** The skills that the run can load. */
  skills?: readonly Skill[] | undefined;
  /** What the speaking agent remembers, or how a run keeps what is worth remembering. */
  memory?: ((tools: readonly string[]) => string) | undefined;
};
