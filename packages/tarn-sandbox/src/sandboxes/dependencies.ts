import type { EnvironmentService } from "#ipc/environment.ts";
import type { AppsState, CarriedUnit, LaunchUnit, SetupStep } from "../adapters/docker/apps/app-records.ts";
import type { SleepingUnits } from "../adapters/docker/apps/sleeping-units.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { ServiceStarts, ServiceState, ServiceTarget } from "../adapters/docker/services/service-records.ts";
import type { DockerLocation } from "../adapters/docker/workspace/location.ts";
import type { ImageChoice, WorkspaceContainers } from "../adapters/docker/workspace/workspace-containers.ts";
import type { ServiceConfig } from "../definition/apps-config.ts";
import type { PresetInput } from "../definition/plan/declared-repo.ts";
import type { Env } from "../definition/plan/env-layers.ts";
import type { EnvironmentPlan, RuntimePlan } from "../definition/plan/environment-plan.ts";
import type { L2Config } from "../definition/plan/l2-config.ts";
import type { PreviewRoute } from "../definition/plan/preview-routes.ts";
import type { RunService, ServicesPlan } from "../definition/plan/services-plan.ts";
import type { WorkspaceAppsYamlRead } from "../definition/workspace-apps-yaml.ts";
import type { SandboxToolchain } from "../images/tools/sandbox-toolchain.ts";
import type { BoundRepository, BoundSecrets } from "../secrets/bound-secrets.ts";
import type { DeclaredSecrets, SecretReceiver } from "../secrets/declared-secrets.ts";

/** A thread's copy, as far as its sandbox needs to know it. */
export type SandboxWorkspace = {
  id: string;
  hostPath: string;
  /** Nothing is done with one that is not "prepared". */
  status: "preparing" | "prepared" | "error";
  /** The files that it began with, by path; null when nobody recorded them. */
  checkpoint: { files: Readonly<Record<string, unknown>> } | null;
};

/** What the sandboxes' engine is built on. What a build lacks is absent, and the engine does without. */
export type EngineDependencies = {
  /** A sandbox has the id of its thread. */
  sandboxes: {
    workspace(sandboxId: string): SandboxWorkspace | null;
    /** Makes the thread's copy when it has none. */
    prepareWorkspace(sandboxId: string): Promise<SandboxWorkspace>;
    sandboxOfWorkspace(workspaceId: string): string | null;
    /** Fails for a thread that is gone. */
    projectOf(sandboxId: string): string;
    readConfig(workspaceId: string): Promise<WorkspaceAppsYamlRead>;
    /** The sandbox was set up with these apps files, and keeps them. */
    keepConfig?(workspaceId: string, files: readonly AppsFile[]): void;
    /** Whether the copy holds something at that path, without following a link. */
    exists(workspace: SandboxWorkspace, path: string): Promise<boolean>;
  };
  containers: {
    workspace: Pick<
      WorkspaceContainers,
      | "receipt"
      | "location"
      | "ensure"
      | "stop"
      | "hasStopped"
      | "replace"
      | "resetProcesses"
      | "endCommands"
      | "runningWorkspaces"
      | "sleepingWorkspaces"
    >;
    apps: AppUnits;
    /** The same of containers that do not run. */
    sleeping?: Pick<SleepingUnits, "ended" | "log">;
    services?: Services;
    toolchain?: Pick<SandboxToolchain, "ensure">;
    /** Writes what login shells begin with. */
    profile?: (target: ContainerTarget, domain?: Env) => Promise<void>;
    /** Writes the apps' runners and environments, and the generated dotenv files. */
    shellEnv?: (target: ContainerTarget, files: RunnerFiles) => Promise<RunnerFilesWritten>;
  };
  /** What goes on in a thread. */
  activity: {
    /** A run is being prepared, or runs. */
    busy(sandboxId: string): boolean;
    /** The same, except for one that waits for the person. */
    working?(sandboxId: string): boolean;
    /** What it has done is being delivered. */
    engaged?(sandboxId: string): boolean;
    terminalsOpen(sandboxId: string): boolean;
    /** The person runs a program in one. */
    terminalsAtWork?(sandboxId: string): Promise<boolean>;
    /** A window shows it. */
    viewing?(sandboxId: string): boolean;
    archived?(sandboxId: string): boolean;
    /** The person removed its project. */
    abandoned?(sandboxId: string): boolean;
    /** Has views of the thread read again. */
    changed?(sandboxId: string): void;
  };
  /** Absent where services and apps start with every run. */
  runtime?: SandboxModeStore;
  tiers?: {
    images: {
      forkTier(
        location: DockerLocation,
        projectId: string,
        tools: readonly string[],
        l2?: { source: string; config: L2Config },
      ): Promise<ForkChoice>;
      /** Whether the project's tools image is there afterwards. Only with `again` one that failed is tried again. */
      prepare(
        location: DockerLocation,
        projectId: string,
        tools: readonly string[],
        options?: { again?: boolean },
      ): Promise<boolean>;
    };
    /** Brings the project's image up to date, where a new thread would have to set up again what a run works with. */
    follow?(sandboxId: string): Promise<void>;
    /** Copies what the image's setup made into the workspace. */
    hydrate?(target: ContainerTarget, workspaceId: string, hostOutputs: string | undefined): Promise<void>;
    /** Has the image's setups count as done but for some, or none. */
    keepSetup?(target: ContainerTarget, again: readonly string[]): Promise<void>;
    clearSetup?(target: ContainerTarget): Promise<void>;
    envFingerprint?(sandboxId: string): Promise<string | null>;
    setupDigest?(sandboxId: string): Promise<string | null>;
    /** Whether installing the copy's packages runs code of the project. */
    runsCodeOnInstall?(sandboxId: string): Promise<boolean>;
    /** Names the state of the project that the copy began with. */
    source?(sandboxId: string): string | null;
  };
  secrets?: {
    saved?: {
      forLaunch(projectId: string, sandboxId: string, apps: readonly SecretReceiver[]): Promise<LaunchSecrets>;
      status(projectId: string, sandboxId: string, declared: readonly DeclaredSecrets[]): SecretStanding[];
    };
    sources?: {
      /** What the project's root repository is called. */
      repoName(projectId: string): string;
      /** Names what the values are read with. Null while there is nothing to read from, and then none are kept. */
      access(projectId: string): string | null;
      /** Whether a failure is an answer, such as that an item is not there. */
      hasAnswered?(error: unknown): boolean;
      resolve(projectId: string, repos: readonly BoundRepository[], injected: Env): Promise<BoundSecrets>;
    };
    /** The folders whose generated dotenv file holds saved secrets: the files outlive containers and controllers. */
    dotenvDirs?: {
      read(workspaceId: string): string[];
      write(workspaceId: string, dirs: readonly string[]): void;
    };
  };
  previews?: {
    server: PreviewServer;
    projectSlug(projectId: string): string | null;
    /** Has a container find the hosts, and trust their certificates. */
    sandbox?(target: ContainerTarget, hosts: readonly string[]): Promise<void>;
  };
  presets?: {
    secret(projectId: string): Promise<PresetInput>;
    /** Brings a preset's files and services up to date. It is cheap when nothing changed. */
    sync?: { prepare(target: ServiceTarget & { hostPath: string }, plan: RuntimePlan): Promise<void> };
  };
  options?: {
    idleSleepMs?: number;
    /** How long a start waits for its apps to settle. */
    settleMs?: number;
    fetch?: typeof fetch;
    now?(): number;
    sleep?(ms: number): Promise<void>;
  };
  log?(line: string): void;
};

/** The units in a container. Each fails with an `AppRunnerError`. */
export type AppUnits = {
  /** "running" when it already ran, and nothing changed. */
  launch(target: ContainerTarget, unit: LaunchUnit): Promise<"started" | "running">;
  /** Has setups run again; `repo` for every repository's too. */
  clearSetup(target: ContainerTarget, units: readonly string[], repo: boolean): Promise<void>;
  /** Gives the exit code. */
  runSetup(target: ContainerTarget, step: SetupStep): Promise<number>;
  /** Ends the units and whatever else holds the ports. */
  stop(target: ContainerTarget, names: readonly string[], ports: readonly number[]): Promise<void>;
  /** Ends and forgets the apps that are none of these. Setups of repositories go on. */
  endOthers(target: ContainerTarget, declared: readonly string[]): Promise<void>;
  carry(target: ContainerTarget, units: readonly CarriedUnit[]): Promise<void>;
  inspect(target: ContainerTarget, names: readonly string[]): Promise<AppsState>;
  logTail(target: ContainerTarget, name: string, kind: "app" | "setup", lines: number): Promise<string>;
  logs(target: ContainerTarget, name: string, lines: number): Promise<string[]>;
};

export type Services = {
  /** Every service of the plan, those that are not run last. Without a target all are stopped. */
  status(
    target: ServiceTarget | null,
    plan: ServicesPlan,
    options?: { logLines?: number | undefined },
  ): Promise<EnvironmentService[]>;
  /** Names the services that a start with the sandbox would bring up, but for those that failed at it. */
  owed(target: ServiceTarget, plan: ServicesPlan): Promise<string[]>;
  /**
   * Names the services that it started. It never fails: what went wrong is in the status. `onFetch` hears that it has to
   * wait for an image.
   */
  ensure(
    target: ServiceTarget,
    plan: ServicesPlan,
    which: ServiceStarts,
    options?: {
      names?: readonly string[];
      onWork?: (() => void) | undefined;
      onFetch?: (() => void) | undefined;
      settle?: boolean;
    },
  ): Promise<string[]>;
  /** Waits until they serve or ended, also for those that are about to start; with `verdict` as their status will tell it. It never fails. */
  waitReady(
    target: ServiceTarget,
    plan: ServicesPlan,
    names: readonly string[],
    options?: { verdict?: boolean },
  ): Promise<void>;
  stop(target: ServiceTarget, plan: ServicesPlan, names: readonly string[]): Promise<void>;
  restart(target: ServiceTarget, plan: ServicesPlan, names: readonly string[]): Promise<void>;
  containers: {
    states(target: ServiceTarget, services: readonly RunService[]): Promise<ReadonlyMap<string, ServiceState>>;
    logs(target: ServiceTarget, service: string, lines: number): Promise<string[]>;
  };
};

/** Whether services and apps belong to a sandbox, and why it sleeps. It outlives the controller. */
export type SandboxModeStore = {
  mode(workspaceId: string): "workspace" | "full";
  /** They were asked for, and from now on come with it. */
  activate(workspaceId: string): void;
  /** They no longer do. */
  defer(workspaceId: string): void;
  asleep(workspaceId: string): SleepMark | null;
  sleep(workspaceId: string, reason: SleepMark["reason"], at?: string): void;
  wake(workspaceId: string): void;
};

export type SleepMark = { at: string; reason: "idle" | "archived" };

/** The image that a new container starts from. */
export type ForkChoice = ImageChoice & {
  /** What an L2 was baked from; null when it can't be compared. */
  setupDigest?: string | null;
  envFingerprint?: string | null;
  hostOutputs?: string;
  /** The L2 was baked from older files, or for another apps file. */
  stale?: "source" | "config";
};

export type LaunchSecrets = {
  env: Record<string, Record<string, string>>;
  notices: string[];
  /** Their store did not answer. */
  unread?: true;
  /** Then, the names of those that it has, by app. */
  saved?: Record<string, readonly string[]>;
};

/** A declared secret, and whether it has values; never a value. */
export type SecretStanding = {
  /** Null when the repository's apps share it. */
  app: string | null;
  name: string;
  hint: string | null;
  projectValue: boolean;
  threadValue: boolean;
  /** Absent for the root. */
  repo?: string;
};

export type RunnerFile = { path: string; content: string; exec: boolean };

/** What goes into a container so that its shells know what its apps know. */
export type RunnerFiles = {
  /** They stay in memory. */
  env: RunnerFile[];
  scripts: RunnerFile[];
  /** `path` is that in the workspace, `dir` the folder in the container. */
  dotenv: { dir: string; name: string; path: string; content: string }[];
  /** Folders whose generated dotenv file loses its saved secrets, "." for the root. */
  scrub?: string[];
  /** Some values could not be read. What earlier files hold beyond these stays. */
  unknown?: true;
};

/** Paths in the workspace. */
export type RunnerFilesWritten = {
  /** The project has a file of its own there. */
  kept: string[];
  failed: string[];
  scrubbed?: string[];
};

/** A host of the preview, and where its routes lead. */
export type PreviewTarget = {
  host: string;
  routes: (PreviewRoute & { target: string; hmrTarget?: string; url: string })[];
};

/** The server of all previews. Its keys begin with the workspace that a host belongs to. */
export type PreviewServer = {
  /** Gives the port at which previews are served; null once it is closed. */
  ensure(key: string, target: PreviewTarget): Promise<number | null>;
  release(key: string): Promise<void>;
  keys(prefix: string): string[];
  /** When somebody last used a preview whose key begins like this; null for never. */
  usedAt(prefix: string): number | null;
  /** At which all previews are served; null while none is. */
  readonly port: number | null;
  /** For the person: previews moved to another port. */
  readonly notice: string | null;
  close(): Promise<void>;
};

/** The services as one repository after the other declares them. */
export type DeclaredServices = { services: readonly ServiceConfig[] };

/** The text of a repository's apps file; null for the root's. */
export type AppsFile = { dir: string | null; source: string };

export type LoadedPlan = {
  kind: "ok";
  workspace: SandboxWorkspace;
  /** The apps files, as messages name them. */
  path: string;
  files: AppsFile[];
  /** A file of one of the repositories can't be used, so what it declares is missing. */
  isPartial: boolean;
  plan: EnvironmentPlan;
};

/** What a workspace's apps files come to. */
export type LoadedEnvironment =
  | { kind: "not-prepared" }
  | { kind: "none"; message?: string }
  | { kind: "invalid"; path: string | null; message: string }
  | LoadedPlan;
