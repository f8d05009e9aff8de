import type { RunIntent } from "#ipc/runs.ts";
import type { PreparationInput as PayloadInput, ThreadMcp } from "#lib/agent-runs/payload/preparation.ts";
import type { EngineHost } from "#lib/desktop-agent/engine-host.ts";
import type { Log } from "#lib/log.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import type { SandboxSecretRequest } from "#shared/events/asks.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ShellEnv } from "#shared/product/shell-env.ts";
import type { ThreadHolds } from "../../base/thread-holds.ts";
import type { Database } from "../../storage/database.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { Threads } from "../../storage/threads/threads.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { PlaceTarget } from "../../workspace/folders/places.ts";
import type { Workspace } from "../../workspace/records.ts";
import type { RunOutcome } from "./run-events.ts";
import type { LocalWorkQueue } from "./work-queue.ts";

type DirectoryTarget = Extract<PlaceTarget, { place: "directory" }>;

/** Where an engine works. A folder brings the person's shell environment along. */
export type RunTarget = (DirectoryTarget & { shellEnv?: ShellEnv }) | Exclude<PlaceTarget, DirectoryTarget>;

/** Whether a model can be used now. The runtime is what its provider told of this machine. */
export type ModelGate =
  | {
      ok: true;
      provider: string;
      option: { modelId: string; label?: string; value?: string };
      runtime: { localModels?: Record<string, LocalModel>; billing?: "api-key" };
    }
  | { ok: false; message: string };

export type ReadyModel = Extract<ModelGate, { ok: true }>;

export type LocalModel = { contextWindow: number; vision: boolean };

/** With what an engine goes on after a question. */
export type ResumeInput = {
  messages: unknown[];
  toolResult?: { toolCallId: string; toolName: string; answer: string };
};

/** What is known of a run when its engine's work is put together. */
export type PreparationInput = Omit<PayloadInput, "apps" | "intent" | "roles"> & {
  intent: RunIntent;
  apps?: AppsReport;
};

export type PreparedRun = {
  payload: { engineId: string } & Record<string, unknown>;
  model: string;
  mode: string;
  /** The models of the workers that the run may start. */
  workers: ReadyModel[];
};

export type RunWorkspace = {
  id: string;
  hostPath: string;
  copied: boolean;
  source: "folder" | "repository";
  /** For the thread's first run, what the person's folder has and the copy lacks. */
  leftBehind?: string | null;
  /** It was copied although the thread had a copy before. */
  renewed?: boolean;
};

export type ContainerWork = "created" | "started";
export type RunSandbox = { container: string; endpoint: string; action: ContainerWork | "found"; tier?: string };

/** What the steps in a container are given. */
export type ContainerStep = {
  sandboxId: string;
  workspace: { id: string; hostPath: string };
  container: string;
  endpoint: string;
  /** Called when there is something to do. */
  onWork(work?: { setup?: boolean }): void;
};

/** Everything that the coordinator calls. Runs do without what is optional, where there is no such service. */
export type CoordinatorOptions = {
  database: Database;
  runs: Runs;
  threads: Pick<Threads, "get">;
  holds: ThreadHolds;
  bus: RunBus;
  activity: ActivityHub;
  engine: EngineHost;
  installationId: string;
  workQueue?: LocalWorkQueue;
  log?: Log;

  /** May refuse the run, by its cost or by what its author may do. */
  beforeStart?(run: Run): Promise<void> | void;
  /** What a run that can wait has to wait for now, or null. */
  whyNotNow?(run: Run): Promise<string | null>;

  /** The person's folder with its grant checked, for a thread that works there. */
  directory(threadId: string): Promise<DirectoryTarget>;
  /**
   * The thread's own copy. Its local files come from the person's folder again, unless the run resumes: it may have
   * edited them. The hook tells when files are being copied, and from what.
   */
  workspace(
    threadId: string,
    options: { resume: boolean; onCopy(source: RunWorkspace["source"]): void },
  ): Promise<RunWorkspace>;
  /** The same copy with what it began with, where there is one. */
  copyOf?(threadId: string): Pick<Workspace, "hostPath" | "checkpoint"> | null;
  ensureImage(onProgress: (progress: string) => void): Promise<{ built: boolean }>;
  toolchain?(threadId: string, onProgress: (progress: string) => void): Promise<"ready" | "built" | "failed">;
  sandbox: {
    ensure(
      workspace: RunWorkspace,
      hooks: { onWork(action: ContainerWork, detail?: { tier?: string }): void },
    ): Promise<RunSandbox>;
    /** Ends every process that a stopped run left in its container. */
    resetProcesses(workspaceId: string): Promise<unknown>;
  };
  apps?: {
    toolsForRun(
      step: ContainerStep,
    ): Promise<
      { state: "none" } | { state: "current" | "installed"; tools: string[] } | { state: "failed"; reason: string }
    >;
    servicesForRun(
      step: ContainerStep,
    ): Promise<{ started: string[]; failed: { name: string; reason: string }[] } | null>;
    forRun(step: ContainerStep): Promise<AppsReport | null>;
  };

  gate(engineId: string): Promise<ModelGate>;
  /** The thread's history before the run, as members of the preparation's input. */
  priorRuns(run: Run): Promise<object>;
  attachments?(runId: string): Promise<readonly object[]>;
  /** The run's access to the thread's tools; null when they are not served. */
  threadMcp?(runId: string): Promise<ThreadMcp | null>;
  releaseThreadMcp?(runId: string): unknown;
  /** Puts together what the engine is given. */
  prepare(input: PreparationInput, sandbox: RunSandbox | null): Promise<PreparedRun>;
  /** The whole environment of the engine's process. */
  engineEnvironment(engine: {
    engineId: string;
    dockerHost?: string;
    gate: ReadyModel;
    workers?: ReadyModel[];
  }): Promise<Record<string, string>> | Record<string, string>;

  classification?: {
    /** Classifies a prompt in the background. */
    prompt(run: Run): unknown;
    respond(runId: string, finalMessage: string | undefined): unknown;
    decideRunMode(intentMode: string | undefined, threadMode: string | null): { mode: string; modeSource: string };
  };

  /** Records a usage receipt that an engine wrote. "invalid" says that it is none. */
  recordUsage(runId: string, receipt: unknown): "invalid" | "stored" | "replay";
  /** Records on whose account the run's engine works, and the workers that it may start. */
  recordCredential(
    runId: string,
    use: { generation: number; engineId: string; gate: ReadyModel; workers: readonly ReadyModel[] },
  ): void;
  /** Adds prices to a usage event. */
  pricedEvent?(runId: string, event: TarnEvent): TarnEvent;
  /** Keeps a browser's pictures and recordings as files, and gives the event with references to them. */
  externalizeMedia?(event: TarnEvent, run: Run): Promise<TarnEvent>;

  /** Removes what agents keep of a run, so that it could go on after a pause. */
  removeSessions?(runId: string): Promise<void>;
  questionAsked?(runId: string): unknown;
  /** The texts with which the secret form answers, one for each scope. Without it no secret can be asked for. */
  secretReceipts?(request: SandboxSecretRequest): readonly string[];
  indexRun?(runId: string): unknown;
  runEnded?(runId: string, outcome: RunOutcome): unknown;
  /** A prompt is cancelled before an agent ever had it, and what it set off goes with it. */
  promptWithdrawn?(runId: string): void;

  /** How long cancelled engines may take to end when the application quits, in milliseconds. */
  quitDrainMs?: number | undefined;
  /** The waits between the attempts to record a run's end, in milliseconds. */
  terminalRetryMs?: readonly number[] | undefined;
};
