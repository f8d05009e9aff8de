/*
 * Brings the containers, volumes and networks of one installation back in line with its receipts
 * after a controller ended. The daemon is located first; then uncertain receipts are settled,
 * sandbox containers judged, and services treated according to what became of their sandbox. A set
 * of adopted workspaces links these steps, so their order matters. Afterwards receipts without a
 * container are marked as removed, and orphaned volumes and unused networks go. Work that rests on
 * a receipt reads it again inside the workspace's turn.
 */
import { stillRuns } from "#lib/runtime/still-runs.ts";
import { uuidSchema } from "#shared/ids.ts";
import { COMMAND_LABEL, readCommandOf } from "#shared/sandbox/command-label.ts";
import { LABEL_GENERATION, LABEL_SERVICE, LABEL_WORKSPACE, ownContainers, ownedBy } from "../names.ts";
import { DockerClosing } from "../runner.ts";
import { type Daemon, SERVICE_STOP_S } from "./daemon.ts";
import type { DockerLocation } from "./location.ts";
import { isSameDaemon } from "./location.ts";
import { type Entry, isUncertain, type ReceiptJournal, type SandboxStore } from "./receipt.ts";

/**
 * `skipped` is there only when no daemon could be located, and then the lists are empty. `removed`
 * holds names of containers and of volumes alike.
 */
export type ReconciliationReport = { adopted: string[]; removed: string[]; resolved: string[]; skipped?: string };

type ReconciliationOptions = {
  installationId: string;
  store: Pick<SandboxStore, "abandonedWorkspaces" | "workspaceExists">;
  journal: ReceiptJournal;
  locate(): Promise<DockerLocation>;
  daemon(endpoint: string): Daemon;
  /** Runs work on a workspace when nothing else works on it. */
  inTurn<Result>(workspaceId: string, work: () => Promise<Result>): Promise<Result>;
  resolve(entry: Entry): Promise<void>;
  /** Gives the names of the volumes that it removed. */
  removeOrphanedData(endpoint: string, isKept: (workspaceId: string) => boolean): Promise<string[]>;
  log(message: string, detail?: unknown): void;
};

type Listed = {
  id: string;
  name: string;
  workspaceId: string;
  generation: string;
  state: string;
  service: string;
  command: string;
};

/**
 * The order must match the destructuring in `#list`, which tells the columns apart by position
 * alone.
 */
const FIELDS = [
  "{{.ID}}",
  "{{.Names}}",
  `{{.Label "${LABEL_WORKSPACE}"}}`,
  `{{.Label "${LABEL_GENERATION}"}}`,
  "{{.State}}",
  `{{.Label "${LABEL_SERVICE}"}}`,
  `{{.Label "${COMMAND_LABEL}"}}`,
];

const PRUNE = { timeoutMs: 60_000 };

/** Adopts the containers that the receipts account for, and removes all others of this installation. */
export async function reconcileContainers(options: ReconciliationOptions): Promise<ReconciliationReport> {
  // Filled in place by the run, so that one which stops early still reports what it had done.
  const report: ReconciliationReport = { adopted: [], removed: [], resolved: [] };
  let location: DockerLocation;
  try {
    location = await options.locate();
  } catch (error) {
    return { ...report, skipped: error instanceof Error ? error.message : "Docker is unavailable." };
  }
  try {
    await new Reconciliation(options, location, report).run();
  } catch (error) {
    // What it did not get to before the end is the next one's.
    if (!(error instanceof DockerClosing)) options.log("Container reconciliation stopped early.", error);
  }
  return report;
}

class Reconciliation {
  readonly #options: ReconciliationOptions;
  readonly #location: DockerLocation;
  readonly #report: ReconciliationReport;
  readonly #daemon: Daemon;
  readonly #adopted = new Set<string>();

  constructor(options: ReconciliationOptions, location: DockerLocation, report: ReconciliationReport) {
    this.#options = options;
    this.#location = location;
    this.#report = report;
    this.#daemon = options.daemon(location.endpoint);
  }

  async run(): Promise<void> {
    const { journal, store, removeOrphanedData } = this.#options;
    // This comes before the listing, because `#adopt` accepts only “created” and “running”: the
    // container of a receipt still at “creating” would be removed as an orphan.
    for (const { receipt } of journal.all()) await this.#resolve(receipt.workspaceId, receipt.name);

    const listed = await this.#list();
    // Sandboxes go first, since they fill `#adopted`, and a service is removed when its workspace
    // is not in there.
    for (const container of listed.filter(({ service }) => !service)) await this.#judge(container);
    for (const { id, name, workspaceId, state } of listed.filter(({ service }) => service)) {
      if (!this.#adopted.has(workspaceId)) await this.#remove(id, name);
      else if (state === "running") await this.#stopWithSandbox(id, workspaceId);
    }

    // Read anew, as resolving and adopting have saved other phases since the first pass.
    for (const { receipt } of journal.all())
      if (!this.#adopted.has(receipt.workspaceId)) await this.#forgetMissing(receipt.workspaceId);
    const abandoned = new Set(store.abandonedWorkspaces());
    const isKept = (id: string) => store.workspaceExists(id) && !abandoned.has(id);
    const volumes = await removeOrphanedData(this.#location.endpoint, isKept);
    this.#report.removed.push(...volumes);
    // The networks of containers that sleep. Each gets a new one when it wakes.
    await this.#daemon.run(["network", "prune", "--force", ...ownedBy(this.#options.installationId)], PRUNE);
  }

  /** Finds out what became of a container that was asked for when the last controller ended. */
  #resolve(workspaceId: string, name: string): Promise<void> {
    const { inTurn, journal, log, resolve } = this.#options;
    return inTurn(workspaceId, async () => {
      // Read only once the turn has come, since earlier work may have changed it. A receipt of
      // another daemon stays uncertain, for this one cannot tell what happened there.
      const entry = journal.receiptAt(workspaceId, this.#location);
      if (!entry || !isUncertain(entry) || !isSameDaemon(entry.receipt, this.#location)) return;
      try {
        await resolve(entry);
        // The phase is read after resolving, so a receipt “box” that went from “creating” to
        // “running” is reported as “box:running”.
        this.#report.resolved.push(`${name}:${journal.receipt(workspaceId)?.phase}`);
      } catch (error) {
        log(`Container reconciliation could not resolve ${name}.`, error);
      }
    });
  }

  async #list(): Promise<Listed[]> {
    const own = ownContainers(this.#options.installationId);
    const args = ["ps", "-a", "--no-trunc", ...own, "--format", FIELDS.join("\t")];
    const lines = (await this.#daemon.checked(args, { timeoutMs: 20_000 })).split("\n").filter(Boolean);
    return lines.map((line) => {
      // A label that a container lacks is printed as empty text. An empty `service` therefore
      // marks the sandbox itself.
      const [id = "", name = "", workspaceId = "", generation = "", state = "", service = "", command = ""] =
        line.split("\t");
      return { id, name, workspaceId, generation, state, service, command };
    });
  }

  async #judge(container: Listed): Promise<void> {
    const { inTurn, journal } = this.#options;
    const { id, name, state, workspaceId } = container;
    // Engines outlive a controller, and so do the commands that they wait for.
    const waiting = readCommandOf(container.command);
    // While that command still runs, the container is neither adopted nor removed here. A check
    // that fails counts as not running.
    if (waiting && (await stillRuns(waiting.pid, waiting.since).catch(() => false))) return;
    const judge = async () => {
      if (!this.#adopt(container)) await this.#remove(id, name);
      // The last quit did not wait for its end.
      else if (state === "running" && journal.receipt(workspaceId)?.phase === "created") await this.#daemon.stop(id, 1);
    };
    // Receipts are saved only with a UUID, so such a container matches none and is removed without
    // a turn.
    if (!uuidSchema.safeParse(workspaceId).success) return judge();
    // It may have been asked for since the receipts were looked through.
    await this.#resolve(workspaceId, name);
    await inTurn(workspaceId, judge);
  }

  #adopt({ name, workspaceId, generation, state }: Listed): boolean {
    const { journal } = this.#options;
    const entry = journal.receipt(workspaceId);
    // Name, generation and daemon must all fit. With the receipt at generation 3, a container
    // labelled “2” is a leftover and is refused.
    const isKnown =
      entry &&
      (entry.phase === "created" || entry.phase === "running") &&
      entry.receipt.name === name &&
      String(entry.receipt.generation) === generation &&
      isSameDaemon(entry.receipt, this.#location);
    if (!isKnown) return false;
    // A container that has stopped turns “running” into “created”. The reverse never happens here:
    // one that runs under “created” keeps that phase, by which `#judge` knows to stop it.
    journal.save(entry.receipt, state === "running" ? entry.phase : "created");
    this.#adopted.add(workspaceId);
    this.#report.adopted.push(name);
    return true;
  }

  /** Stops a service whose sandbox fell asleep without it, since the controller ended in the middle of that. */
  #stopWithSandbox(id: string, workspaceId: string): Promise<void> {
    const { inTurn, journal } = this.#options;
    return inTurn(workspaceId, async () => {
      // Checked within the turn, because the sandbox may have been woken since the listing; its
      // service must then go on.
      if (journal.receipt(workspaceId)?.phase === "created") await this.#daemon.stop(id, SERVICE_STOP_S);
    });
  }

  async #remove(id: string, name: string): Promise<void> {
    // A failure is only logged, so that one stubborn container does not keep the others from being
    // handled.
    const { code, stderr } = await this.#daemon.run(["rm", "-f", id], { timeoutMs: 20_000 });
    if (code === 0) this.#report.removed.push(name);
    else this.#options.log(`Container reconciliation could not remove orphan ${name}: ${stderr.trim()}`);
  }

  #forgetMissing(workspaceId: string): Promise<void> {
    const { inTurn, journal } = this.#options;
    return inTurn(workspaceId, async () => {
      const entry = journal.receipt(workspaceId);
      if (!entry || isUncertain(entry) || entry.phase === "removed") return;
      if (!isSameDaemon(entry.receipt, this.#location) || (await this.#daemon.find(entry.receipt.name))) return;
      // The receipt itself stays, with its generation. It gets here only if this daemon is the one
      // it names and has no container of that name.
      journal.save(entry.receipt, "removed");
    });
  }
}
