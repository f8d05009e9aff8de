import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { type DockerLocation, isSameDaemon } from "./location.ts";

const portMappingSchema = z.strictObject({
  containerPort: z.int().min(1).max(65_535),
  hostPort: z.int().min(1_024).max(65_535),
});
export type PortMapping = z.infer<typeof portMappingSchema>;

/** What was asked of Docker for a workspace, written down before it is asked. */
export const receiptSchema = z.strictObject({
  version: z.literal(1),
  installationId: z.string().min(1),
  workspaceId: uuidSchema,
  name: z.string().regex(/^[a-zA-Z0-9][a-zA-Z0-9_.-]+$/),
  hostPath: z.string().min(1),
  /** The code is in the image, and the folder on the host is not mounted. */
  codeInImage: z.boolean().optional(),
  /** Folders outside the workspace, mounted at their own paths. */
  gitDirs: z.array(z.string().min(1)).optional(),
  image: z.string().min(1),
  endpoint: z.string().min(1),
  daemonId: z.string().min(1),
  /** Counts the containers that were made for the workspace. */
  generation: z.int().positive(),
  containerId: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .optional(),
  ports: z.array(portMappingSchema).max(64).optional(),
});
export type Receipt = z.infer<typeof receiptSchema>;

/** "creating" is uncertain: Docker was asked, and may or may not have done it. */
export type ReceiptPhase = "prepared" | "creating" | "created" | "running" | "removed";
export type ReceiptRow = { phase: ReceiptPhase; receiptJson: string };

/** Where receipts and ports are kept. */
export type SandboxStore = {
  receipt(workspaceId: string): ReceiptRow | null;
  saveReceipt(workspaceId: string, phase: ReceiptPhase, receiptJson: string, updatedAt: string): void;
  receipts(): ReceiptRow[];
  workspaceExists(workspaceId: string): boolean;
  /** The workspaces whose data nobody needs any more, such as those of projects that the person removed. */
  abandonedWorkspaces(): string[];
  ports(workspaceId: string): PortMapping[];
  hostPortRecorded(hostPort: number): boolean;
  /** Fails with `HostPortTaken` when another workspace has the port. */
  recordPort(workspaceId: string, containerPort: number, hostPort: number, move: boolean, at: string): void;
};

export class HostPortTaken extends Error {
  constructor(hostPort: number) {
    super(`Host port ${hostPort} is already recorded.`);
  }
}

export type Entry = { receipt: Receipt; phase: ReceiptPhase };

/** The receipts as records. One that does not fit is never used and never repaired in silence. */
export class ReceiptJournal {
  readonly #store: SandboxStore;

  constructor(store: SandboxStore) {
    this.#store = store;
  }

  receipt(workspaceId: string): Entry | null {
    const row = this.#store.receipt(workspaceId);
    return row && parsed(row);
  }

  /** The same, noting how its daemon is reached now. */
  receiptAt(workspaceId: string, location: DockerLocation): Entry | null {
    const entry = this.receipt(workspaceId);
    const { endpoint } = location;
    if (!entry || entry.receipt.endpoint === endpoint || !isSameDaemon(entry.receipt, location)) return entry;
    const receipt = { ...entry.receipt, endpoint };
    this.save(receipt, entry.phase);
    return { ...entry, receipt };
  }

  save(receipt: Receipt, phase: ReceiptPhase): void {
    const json = JSON.stringify(receiptSchema.parse(receipt));
    this.#store.saveReceipt(receipt.workspaceId, phase, json, new Date().toISOString());
  }

  all(): Entry[] {
    return this.#store.receipts().map(parsed);
  }
}

function parsed({ phase, receiptJson }: ReceiptRow): Entry {
  return { phase, receipt: receiptSchema.parse(JSON.parse(receiptJson)) };
}

export function isUncertain({ phase }: Entry): boolean {
  return phase === "creating" || phase === "prepared";
}
