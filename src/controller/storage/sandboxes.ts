/*
 * Stores a container receipt with its phase for each workspace, and the mappings from container
 * ports to host ports. Receipts pass through as JSON text that is not parsed here, and a newly
 * saved one replaces the last. That a host port has one owner is left to a unique constraint in
 * the database, whose failure is turned into an error of its own so that callers can tell it from
 * others.
 */
import type {
  PortMapping,
  ReceiptPhase,
  ReceiptRow,
  SandboxStore,
} from "#sandbox/adapters/docker/workspace/receipt.ts";
import { HostPortTaken } from "#sandbox/adapters/docker/workspace/receipt.ts";
import type { Database } from "./database.ts";
import { CLEANUP_MESSAGE } from "./reclaim-workspace.ts";
import { IS_PAST_TURN } from "./threads/past-turns.ts";

/** What is known of the workspaces' containers and of the ports that they have on this machine. */
export class Sandboxes implements SandboxStore {
  readonly #sqlite: Database["sqlite"];

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  receipt(workspaceId: string): ReceiptRow | null {
    const row = this.#sqlite
      .prepare("SELECT phase, receipt_json AS receiptJson FROM sandboxes WHERE workspace_id = ?")
      .get(workspaceId);
    return (row as ReceiptRow | undefined) ?? null;
  }

  saveReceipt(workspaceId: string, phase: ReceiptPhase, receiptJson: string, updatedAt: string): void {
    this.#sqlite
      .prepare(
        `INSERT INTO sandboxes (workspace_id, phase, receipt_json, updated_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (workspace_id) DO UPDATE
         SET phase = excluded.phase, receipt_json = excluded.receipt_json, updated_at = excluded.updated_at`,
      )
      .run(workspaceId, phase, receiptJson, updatedAt);
  }

  receipts(): ReceiptRow[] {
    return this.#sqlite.prepare("SELECT phase, receipt_json AS receiptJson FROM sandboxes").all() as ReceiptRow[];
  }

  /** The receipts of a project's containers that run. */
  runningReceiptsOfProject(projectId: string): string[] {
    return this.#sqlite
      .prepare(
        `SELECT receipt_json AS receipt FROM sandboxes JOIN workspaces ON workspaces.id = workspace_id
         WHERE phase = 'running' AND project_id = ?`,
      )
      .all(projectId)
      .map(({ receipt }) => receipt as string);
  }

  workspaceExists(workspaceId: string): boolean {
    return this.#sqlite.prepare("SELECT 1 FROM workspaces WHERE id = ?").get(workspaceId) !== undefined;
  }

  /**
   * A workspace is listed when removed_at is set, when its error is exactly the cleanup message,
   * or when the past-turn condition holds. The joins are inner, so one without a thread or a
   * project is left out.
   */
  abandonedWorkspaces(): string[] {
    return this.#sqlite
      .prepare(
        `SELECT workspaces.id FROM workspaces JOIN threads ON threads.id = thread_id
         JOIN projects ON projects.id = threads.project_id
         WHERE removed_at IS NOT NULL OR workspaces.error = ? OR ${IS_PAST_TURN}`,
      )
      .all(CLEANUP_MESSAGE)
      .map(({ id }) => id as string);
  }

  ports(workspaceId: string): PortMapping[] {
    return this.#sqlite
      .prepare(
        `SELECT container_port AS containerPort, host_port AS hostPort FROM sandbox_ports
         WHERE workspace_id = ? ORDER BY container_port`,
      )
      .all(workspaceId)
      .map((row) => ({ ...row })) as PortMapping[];
  }

  /**
   * Looks at the ports of every workspace, whichever one asks. A false answer reserves nothing:
   * only recordPort does that.
   */
  hostPortRecorded(hostPort: number): boolean {
    return this.#sqlite.prepare("SELECT 1 FROM sandbox_ports WHERE host_port = ?").get(hostPort) !== undefined;
  }

  /**
   * Adds a mapping, or with move gives an existing one another host port. A move does not use the
   * time passed in, so created_at remains that of the first recording.
   */
  recordPort(workspaceId: string, containerPort: number, hostPort: number, move: boolean, at: string): void {
    try {
      if (move)
        this.#sqlite
          .prepare("UPDATE sandbox_ports SET host_port = ? WHERE workspace_id = ? AND container_port = ?")
          .run(hostPort, workspaceId, containerPort);
      else
        this.#sqlite
          .prepare(
            "INSERT INTO sandbox_ports (workspace_id, container_port, host_port, created_at) VALUES (?, ?, ?, ?)",
          )
          .run(workspaceId, containerPort, hostPort, at);
    } catch (error) {
      // The message names the column that clashed. A failure of any other constraint is thrown on
      // unchanged, so that it does not pass for a taken host port.
      const isTaken =
        error instanceof Error && /UNIQUE constraint failed: sandbox_ports\.host_port/.test(error.message);
      throw isTaken ? new HostPortTaken(hostPort) : error;
    }
  }
}
