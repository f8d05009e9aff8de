import { KeyedQueue } from "#shared/keyed-queue.ts";
import { COMMAND_VARIABLE } from "#shared/sandbox/command-label.ts";
import { inTime } from "#shared/waiting.ts";
import { DockerUnavailable } from "../docker-program.ts";
import { LABEL_GENERATION, workspaceContainerName } from "../names.ts";
import { DockerClosing, type DockerResult, type DockerRunner, DockerTimeout } from "../runner.ts";
import { Daemon, isOwned } from "./daemon.ts";
import { type DockerLocation, DockerLocator, isSameDaemon, LOCATION_REUSE_MS } from "./location.ts";
import { checkedGitDirs, type OwnedWorkspace } from "./owned-folder.ts";
import { publishablePorts, SandboxPorts, sortedPorts } from "./ports.ts";
import {
  type Entry,
  isUncertain,
  type PortMapping,
  type Receipt,
  ReceiptJournal,
  type SandboxStore,
} from "./receipt.ts";
import { type ReconciliationReport, reconcileContainers } from "./reconcile.ts";
import { ServiceVolumes } from "./service-volumes.ts";

const STOP_ALL_MS = 4_000;
/** Seconds that a service has to write down what it holds when the application quits. */
const SERVICE_QUIT_S = 3;
/** How long a quit waits for Docker to name what still runs. */
const LIST_REST_MS = 1_000;
const MAX_FAILURE = 2_000;
const NAME_TAKEN = /Conflict\. The container name .* is already in use/i;
const PORT_TAKEN = /port is already allocated|address already in use|bind for .* failed|ports are not available/i;

/** Kills what commands of runs started, until nothing of it is left that could start more. */
const END_COMMANDS_SCRIPT = `for round in 1 2 3 4 5; do
  found=$(LC_ALL=C grep -lszxF ${COMMAND_VARIABLE}=1 /proc/[0-9]*/environ) || exit 0
  for process in $found; do
    process=\${process#/proc/}
    kill -KILL "\${process%/environ}"
  done 2>/dev/null
done`;

export class WorkspaceImageMissing extends Error {
  readonly image: string;

  constructor(image: string) {
    super(`The sandbox image ${image} is not on this Docker daemon yet.`);
    this.image = image;
  }
}

/** An image built for the project, or the base one. */
export type ImageChoice = { image: string; tier: "base" | "L1" | "L2" };

export type EnsureHooks = {
  /** Called just before a container is started or made. */
  onWork?(action: "started" | "created", detail?: { tier: ImageChoice["tier"] }): void;
};

export type EnsureOptions = {
  /** The app ports that the project declares; without them those of before stay. */
  ports?: readonly number[] | undefined;
  /** False keeps a running container whose ports are no longer those asked for. */
  recreate?: boolean;
  tier?(location: DockerLocation): Promise<ImageChoice | null>;
};

export type EnsuredContainer = {
  container: string;
  endpoint: string;
  daemonId: string;
  generation: number;
  action: "found" | "started" | "created";
  ports: PortMapping[];
  /** They are those that were asked for. */
  portsCurrent: boolean;
  tier?: ImageChoice["tier"];
};

export type WorkspaceContainersOptions = {
  docker: DockerRunner;
  installationId: string;
  /** The base image. */
  image: string;
  store: SandboxStore;
  log(message: string, detail?: unknown): void;
  ports?: SandboxPorts;
  serviceData?: ServiceVolumes;
};

/**
 * Gives each workspace one container that lives as long as it fits. What Docker is asked to make is written down before,
 * so that a crash, a lost answer or a time-out leaves nothing behind that nobody knows of.
 */
export class WorkspaceContainers {
  readonly image: string;
  readonly serviceData: ServiceVolumes;
  readonly #options: WorkspaceContainersOptions;
  readonly #locator: DockerLocator;
  readonly #journal: ReceiptJournal;
  readonly #ports: SandboxPorts;
  readonly #work = new KeyedQueue();
  #reconciling: Promise<ReconciliationReport> | null = null;
  /** Docker did not run when the last controller's containers were looked for. */
  #owesReconciliation = false;
  #isClosing = false;
  /** Services that were asked to stop at the quit. Asked twice, some databases give up what they still write down. */
  readonly #endingServices = new Set<string>();

  constructor(options: WorkspaceContainersOptions) {
    this.image = options.image;
    this.serviceData = options.serviceData ?? new ServiceVolumes({ ...options, helperImage: options.image });
    this.#options = options;
    this.#locator = new DockerLocator(options.docker);
    this.#journal = new ReceiptJournal(options.store);
    this.#ports = options.ports ?? new SandboxPorts({ store: options.store });
  }

  location(options?: Parameters<DockerLocator["read"]>[0]): Promise<DockerLocation> {
    return this.#locator.read(options);
  }

  /** Whether Docker answers now. Never fails. */
  dockerRuns(): Promise<boolean> {
    return this.#locator.read({ refresh: true }).then(
      () => true,
      () => false,
    );
  }

  get lastLocation(): DockerLocation | null {
    return this.#locator.last;
  }

  imagePresent({ endpoint }: Pick<DockerLocation, "endpoint">, image: string): Promise<boolean> {
    return this.#daemon(endpoint).hasImage(image);
  }

  /** Makes sure that the workspace's container runs and fits what is asked. */
  async ensure(workspace: OwnedWorkspace, hooks: EnsureHooks = {}, options: EnsureOptions = {}) {
    await this.#reconciling;
    if (this.#owesReconciliation) {
      await this.#locator.read();
      await this.reconcile();
    }
    return this.#work.run(workspace.id, async () => {
      if (this.#isClosing) throw new DockerClosing("The host is closing; no sandbox starts any more.");
      const before = this.#locator.last;
      try {
        return await this.#ensure(workspace, hooks, options);
      } catch (error) {
        if (error instanceof DockerUnavailable || !before) throw error;
        // Docker may have ended since, or was switched to another daemon.
        const now = await this.#locator.read({ refresh: true });
        if (now.endpoint === before.endpoint && isSameDaemon(now, before)) throw error;
        return this.#ensure(workspace, hooks, options);
      }
    });
  }

  /** Puts a running container to sleep, with its services. False when there was none. */
  stop(workspaceId: string): Promise<boolean> {
    return this.#work.run(workspaceId, async () => {
      const entry = this.#journal.receipt(workspaceId);
      const location = this.#locator.last;
      if (entry?.phase !== "running" || !location || !isSameDaemon(entry.receipt, location)) return false;
      const daemon = this.#daemon(location.endpoint);
      const found = await daemon.inspectOwned(entry.receipt);
      // An app that loses its database first ends with an error, and would not come back with the sandbox.
      if (found) succeeded(await daemon.stop(found.id, 10), "stop");
      await daemon.stopServices(workspaceId);
      await daemon.releaseNetwork(entry.receipt);
      // The person may have removed it.
      this.#journal.save(entry.receipt, found ? "created" : "removed");
      return found !== null;
    });
  }

  /** Whether a container that was left running no longer does: Docker may have restarted. It then counts as asleep. */
  hasStopped(workspaceId: string): Promise<boolean> {
    return this.#work.run(workspaceId, async () => {
      const entry = this.#journal.receipt(workspaceId);
      if (entry?.phase !== "running") return false;
      const found = await this.#daemon(entry.receipt.endpoint).inspectOwned(entry.receipt);
      if (found?.running) return false;
      this.#journal.save(entry.receipt, found ? "created" : "removed");
      return true;
    });
  }

  /** Ends every process in the container: ending its client does not end a command. */
  resetProcesses(workspaceId: string): Promise<boolean> {
    return this.#doInRunning(workspaceId, (container) => ["restart", "-t", "1", container]);
  }

  /** Ends what the commands of runs left in the container. Whatever else runs there goes on. */
  endCommands(workspaceId: string): Promise<boolean> {
    return this.#doInRunning(workspaceId, (container) => ["exec", container, "sh", "-c", END_COMMANDS_SCRIPT]);
  }

  /** False when it did not work, or no container runs. */
  #doInRunning(workspaceId: string, command: (container: string) => string[]): Promise<boolean> {
    return this.#work.run(workspaceId, async () => {
      const entry = this.#journal.receipt(workspaceId);
      const location = this.#locator.last;
      if (entry?.phase !== "running" || !location || !isSameDaemon(entry.receipt, location)) return false;
      const args = command(entry.receipt.name);
      return (await this.#daemon(location.endpoint).run(args, { timeoutMs: 30_000 })).code === 0;
    });
  }

  /** Removes the container with its services. The workspace's files and the data of its services stay. */
  replace(workspaceId: string): Promise<boolean> {
    return this.#work.run(workspaceId, async () => {
      const entry = this.#journal.receipt(workspaceId);
      if (!entry || entry.phase === "removed") return false;
      const { receipt } = entry;
      if (!isSameDaemon(receipt, await this.#locator.read()))
        throw new Error("This workspace container lives on a different Docker daemon.");
      const daemon = this.#daemon(receipt.endpoint);
      await daemon.removeServices(workspaceId);
      await daemon.remove(receipt.name);
      await daemon.releaseNetwork(receipt);
      this.#journal.save(receipt, "removed");
      return true;
    });
  }

  /** Removes what services stored for projects that the person removed. What a container uses stays for a later time. */
  async removeAbandonedData(): Promise<void> {
    const location = this.#locator.last;
    const abandoned = new Set(this.#options.store.abandonedWorkspaces());
    // Image builds have volumes too, under ids of their own.
    if (location) await this.serviceData.removeOrphans(location.endpoint, (id) => !abandoned.has(id));
  }

  receipt(workspaceId: string): Entry | null {
    return this.#journal.receipt(workspaceId);
  }

  /** The workspaces whose containers run. */
  runningWorkspaces(): string[] {
    return this.#inPhase("running").map(({ receipt }) => receipt.workspaceId);
  }

  /** The workspaces whose containers are there, and do not run. */
  sleepingWorkspaces(): string[] {
    return this.#inPhase("created").map(({ receipt }) => receipt.workspaceId);
  }

  #inPhase(wanted: "running" | "created"): Entry[] {
    const location = this.#locator.last;
    if (!location) return [];
    return this.#journal.all().filter(({ phase, receipt }) => phase === wanted && isSameDaemon(receipt, location));
  }

  /** Finds out what became of the last controller's containers, once in the time that Docker is there. Never fails. */
  reconcile(): Promise<ReconciliationReport> {
    this.#reconciling ??= this.#reconcile();
    return this.#reconciling;
  }

  async #reconcile(): Promise<ReconciliationReport> {
    const report = await reconcileContainers({
      installationId: this.#options.installationId,
      store: this.#options.store,
      journal: this.#journal,
      locate: () => this.#locator.read({ refresh: true }),
      daemon: (endpoint) => this.#daemon(endpoint),
      inTurn: (workspaceId, work) => this.#work.run(workspaceId, work),
      resolve: (entry) => this.#resolve(entry, true),
      removeOrphanedData: (endpoint, isKept) => this.serviceData.removeOrphans(endpoint, isKept),
      log: this.#options.log,
    });
    this.#owesReconciliation = report.skipped !== undefined;
    if (this.#owesReconciliation) this.#reconciling = null;
    return report;
  }

  /**
   * Has all running containers stop when the application quits, and waits that long for them. What takes longer goes on
   * by itself, and the next start waits for it. From then on no container starts. Never fails.
   */
  async stopAll(timeoutMs = STOP_ALL_MS): Promise<{ stopped: string[]; skipped?: string }> {
    this.#isClosing = true;
    const location = this.#locator.last;
    if (!location) return { stopped: [], skipped: "Docker was not used in this session." };
    const daemon = this.#daemon(location.endpoint);
    const running = this.#inPhase("running").map(({ receipt }) => receipt);
    for (const receipt of running) {
      try {
        this.#journal.save(receipt, "created");
      } catch (error) {
        this.#options.log(`Could not note that ${receipt.name} stops.`, error);
      }
    }
    const ids = running.map(({ containerId, name }) => containerId ?? name);
    const stopEverything = async () => {
      const listing = daemon.serviceContainers({ running: true });
      const stopping = daemon.stopForGood(ids, 1);
      // Apps end before what they need, but never at the cost of a database that must write down what it holds.
      await inTime(stopping, timeoutMs / 3, () => {});
      const services = await listing;
      for (const id of services) this.#endingServices.add(id);
      await Promise.all([stopping, daemon.stopForGood(services, SERVICE_QUIT_S)]);
      return running.map(({ name }) => name);
    };
    return {
      stopped: await inTime(
        stopEverything().catch(() => []),
        timeoutMs,
        () => [],
      ),
    };
  }

  /** Has those stop that a command on its way started after all, and builds that did not end. Waits for none of them. */
  async stopRest(): Promise<void> {
    const location = this.#locator.last;
    if (!location) return;
    const daemon = this.#daemon(location.endpoint);
    const running = await inTime(
      daemon.running().catch(() => []),
      LIST_REST_MS,
      () => [],
    );
    const left = running.filter((id) => !this.#endingServices.has(id));
    daemon.stopForGood(left, SERVICE_QUIT_S).catch(() => {});
  }

  /** A check for after the database has closed: it fails while a container may still write to the app data. */
  backupQuiescenceCheck(): () => Promise<void> {
    const entries = this.#journal.all().filter(({ phase }) => phase !== "removed");
    const endpoints = new Set(entries.map(({ receipt }) => receipt.endpoint));
    if (this.#locator.last) endpoints.add(this.#locator.last.endpoint);
    return async () => {
      for (const { receipt } of entries) {
        const container = await this.#daemon(receipt.endpoint).inspectOwned(receipt).catch(unverified);
        if (container?.running)
          throw new Error("Could not verify that all sandbox writers stopped. App data was left untouched.");
      }
      for (const endpoint of endpoints)
        if ((await this.#daemon(endpoint).running().catch(unverified)).length > 0) unverified();
    };
  }

  #daemon(endpoint: string): Daemon {
    return new Daemon(this.#options.docker, endpoint, this.#options.installationId);
  }

  async #ensure(
    workspace: OwnedWorkspace,
    hooks: EnsureHooks,
    options: EnsureOptions,
    isRetry = false,
  ): Promise<EnsuredContainer> {
    const { log } = this.#options;
    const gitDirs = await checkedGitDirs(workspace);
    const location = await this.#locator.read({ maxAgeMs: LOCATION_REUSE_MS });
    const daemon = this.#daemon(location.endpoint);
    const last = await this.#settledReceipt(workspace.id, location);
    const again = async (receipt: Receipt, container: string) => {
      await daemon.removeServices(workspace.id);
      await daemon.remove(container);
      this.#journal.save(receipt, "removed");
      const ports = options.ports ?? (receipt.ports ?? []).map(({ containerPort }) => containerPort);
      return this.#ensure(workspace, hooks, { ...options, ports }, true);
    };

    if (last && (last.phase === "created" || last.phase === "running")) {
      const { receipt } = last;
      const found = await daemon.inspectOwned(receipt);
      if (found) {
        assertSameMounts(receipt, workspace, gitDirs);
        // It counts as running, and takes no command.
        if (found.paused) succeeded(await daemon.run(["unpause", found.id]), "unpause");
        const portsCurrent = areAsked(receipt, options.ports);
        if (portsCurrent || (options.recreate === false && found.running)) {
          if (!found.running) hooks.onWork?.("started");
          await daemon.isolate(receipt, found);
          if (!found.running) {
            const started = await daemon.start(receipt.name);
            if (started.code !== 0 && PORT_TAKEN.test(started.stderr) && !isRetry) {
              log(
                `Workspace container ${receipt.name} could not start because a published port is taken on this machine; recreating it on a free port.`,
              );
              return again(receipt, found.id);
            }
            succeeded(started, "start");
          }
          this.#journal.save({ ...receipt, containerId: found.id }, "running");
          return { ...ensured(receipt), action: found.running ? "found" : "started", portsCurrent };
        }
        // Ports that no container can have must not cost the one that is there.
        publishablePorts(options.ports ?? []);
        log(
          `Workspace container ${receipt.name} publishes different app ports than apps.yml declares; recreating it (the workspace files are kept).`,
        );
        await daemon.removeServices(workspace.id);
        await daemon.remove(found.id);
      }
      this.#journal.save(receipt, "removed");
    }

    const { image, tier } = await this.#chooseImage(daemon, location, workspace, options);
    const asked = options.ports ?? (last?.receipt.ports ?? []).map(({ containerPort }) => containerPort);
    const ports = await this.#ports.allocate(workspace.id, asked, { verify: true });
    const receipt: Receipt = {
      version: 1,
      installationId: this.#options.installationId,
      workspaceId: workspace.id,
      name: workspaceContainerName(this.#options.installationId, workspace.id),
      hostPath: workspace.hostPath,
      ...(workspace.codeInImage && { codeInImage: true }),
      ...(gitDirs.length > 0 && { gitDirs }),
      image,
      endpoint: location.endpoint,
      daemonId: location.daemonId,
      generation: (last?.receipt.generation ?? 0) + 1,
      ...(ports.length > 0 && { ports }),
    };
    hooks.onWork?.("created", { tier });
    const containerId = await this.#create(daemon, receipt);
    const made = { ...receipt, containerId };
    this.#journal.save(made, "created");
    const started = await daemon.start(receipt.name);
    if (started.code !== 0 && PORT_TAKEN.test(started.stderr) && !isRetry && ports.length > 0)
      return again(made, containerId);
    succeeded(started, "start");
    this.#journal.save(made, "running");
    return { ...ensured(made), action: "created", tier, portsCurrent: true };
  }

  /** The workspace's receipt, once it is certain and about this daemon. */
  async #settledReceipt(workspaceId: string, location: DockerLocation): Promise<Entry | null> {
    const entry = this.#journal.receiptAt(workspaceId, location);
    if (!entry || entry.phase === "removed") return entry;
    if (!isSameDaemon(entry.receipt, location)) {
      this.#options.log(
        `The workspace container of workspace ${workspaceId} moves to a different Docker daemon; the old container is left for its daemon's reconciliation.`,
      );
      this.#journal.save(entry.receipt, "removed");
      return { ...entry, phase: "removed" };
    }
    if (!isUncertain(entry)) return entry;
    await this.#resolve(entry, true);
    return this.#journal.receipt(workspaceId);
  }

  async #chooseImage(
    daemon: Daemon,
    location: DockerLocation,
    { codeInImage }: OwnedWorkspace,
    { tier: choose }: EnsureOptions,
  ): Promise<ImageChoice> {
    const choice = await choose?.(location).catch(() => null);
    if (choice && choice.image !== this.image && (await daemon.hasImage(choice.image))) return choice;
    if (codeInImage) throw new Error("No image with this sandbox's code is on the Docker daemon yet.");
    if (!(await daemon.hasImage(this.image))) throw new WorkspaceImageMissing(this.image);
    return { image: this.image, tier: "base" };
  }

  async #create(daemon: Daemon, receipt: Receipt, isLastTry = false): Promise<string> {
    this.#journal.save(receipt, "creating");
    try {
      return await daemon.create(receipt);
    } catch (error) {
      if (!isLastTry && NAME_TAKEN.test(messageOf(error))) {
        const earlier = await this.#takeOver(daemon, receipt);
        return earlier ?? this.#create(daemon, receipt, true);
      }
      // After a time-out it may still arrive, so that finding nothing means nothing yet.
      const entry: Entry = { receipt, phase: "creating" };
      await this.#resolve(entry, !(error instanceof DockerTimeout)).catch(() => {});
      throw error;
    }
  }

  /** The id of an earlier request's container that holds the name and fits; others of ours are removed. */
  async #takeOver(daemon: Daemon, receipt: Receipt): Promise<string | null> {
    const { log } = this.#options;
    const { name } = receipt;
    const found = await daemon.find(name);
    if (!found) return null;
    const { id, labels } = found;
    if (!isOwned(labels, receipt)) throw foreign(name);
    if (labels[LABEL_GENERATION] === String(receipt.generation)) {
      const owned = await daemon.inspectOwned(receipt).catch(() => undefined);
      if (owned) {
        log(
          `Workspace container ${name} was already created by an earlier request whose reply was lost; it is used as it is.`,
        );
        return owned.id;
      }
      if (owned === null) return null;
      log(
        `Workspace container ${name} was created by an earlier request with other settings; it is replaced (the workspace files are kept).`,
      );
    } else {
      log(
        `A stale container (a create that answered late) holds the name ${name}; it is removed and the workspace container created again.`,
      );
    }
    await daemon.removeServices(receipt.workspaceId);
    await daemon.remove(id);
    return null;
  }

  /** Finds out whether Docker did what it was asked to. */
  async #resolve({ receipt }: Entry, missingIsRemoved: boolean): Promise<void> {
    const daemon = this.#daemon(receipt.endpoint);
    const found = await daemon.find(receipt.name);
    if (!found) {
      if (missingIsRemoved) this.#journal.save(receipt, "removed");
      return;
    }
    const { id, labels } = found;
    if (!isOwned(labels, receipt)) throw foreign(receipt.name);
    const generation = labels[LABEL_GENERATION];
    if (generation === String(receipt.generation)) {
      this.#journal.save({ ...receipt, containerId: id }, "created");
      return;
    }
    this.#options.log(
      `A stale container (generation ${generation ?? "unknown"}) holds the name ${receipt.name}; it is removed.`,
    );
    await daemon.removeServices(receipt.workspaceId);
    await daemon.remove(id);
    this.#journal.save(receipt, "removed");
  }
}

function ensured({ name, endpoint, daemonId, generation, ports = [] }: Receipt) {
  return { container: name, endpoint, daemonId, generation, ports };
}

function assertSameMounts(
  receipt: Receipt,
  { hostPath, codeInImage = false }: OwnedWorkspace,
  gitDirs: string[],
): void {
  const isSame =
    receipt.hostPath === hostPath &&
    (receipt.codeInImage ?? false) === codeInImage &&
    JSON.stringify(receipt.gitDirs ?? []) === JSON.stringify(gitDirs);
  if (!isSame)
    throw new Error("The workspace container mount no longer matches the owned workspace. Its receipt was kept.");
}

function areAsked({ ports = [] }: Receipt, asked: readonly number[] | undefined): boolean {
  const published = sortedPorts(ports.map(({ containerPort }) => containerPort));
  return asked === undefined || JSON.stringify(sortedPorts(asked)) === JSON.stringify(published);
}

function succeeded({ code, stderr }: DockerResult, verb: string): void {
  if (code !== 0) throw new Error((stderr.trim() || `docker ${verb} failed`).slice(0, MAX_FAILURE));
}

function unverified(cause?: unknown): never {
  throw new Error(
    "Could not verify that all sandbox writers stopped. App data was not copied or replaced. Stop this host’s containers in Docker and try again.",
    { cause },
  );
}

function foreign(name: string): Error {
  return new Error(
    `A container named ${name} exists but is not this sandbox’s workspace container. It was left untouched.`,
  );
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
