import { type ControllerOperation, mutations } from "#ipc/controller-operations.ts";
import type { RequestOptions } from "../controller-client/worker-client.ts";

/** What may take as long as it needs. These four are no mutations, yet wait on a folder, a network or the keychain. */
const UNLIMITED: ReadonlySet<ControllerOperation> = new Set([
  ...mutations,
  "grantFolder",
  "maintenanceShutdown",
  "onePasswordVaults",
  "testApiCredential",
]);

const DATABASE_READ_MS = 150_000;

/** Reads that may take longer than others. */
const READ_LIMITS: Partial<Record<ControllerOperation, number>> = {
  dbConnections: DATABASE_READ_MS,
  dbDatabases: DATABASE_READ_MS,
  dbCatalog: DATABASE_READ_MS,
  dbDescribe: DATABASE_READ_MS,
  dbRows: DATABASE_READ_MS,
  dbCount: DATABASE_READ_MS,
  // It fetches from the remote, and may wait for the folder before that.
  projectSyncStatus: 60_000,
  storageUsage: 180_000,
};

/** How long main waits for the answer to an operation. */
export function requestOptions(operation: ControllerOperation): RequestOptions {
  if (UNLIMITED.has(operation)) return { mutation: true };
  const timeoutMs = READ_LIMITS[operation];
  return timeoutMs === undefined ? {} : { timeoutMs };
}
