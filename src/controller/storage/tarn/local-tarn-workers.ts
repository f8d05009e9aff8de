import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { WorkerContractsOptions } from "./worker-contracts.ts";
import { WorkerContracts } from "./worker-contracts.ts";
import type { WorkerReportsOptions } from "./worker-reports.ts";
import { WorkerReports } from "./worker-reports.ts";
import type { WorkerResultsOptions } from "./worker-results.ts";
import { WorkerResults } from "./worker-results.ts";

type WorkerStores = WorkerContractsOptions & WorkerReportsOptions & Omit<WorkerResultsOptions, "contracts">;

function workerParts(stores: WorkerStores) {
  const contracts = new WorkerContracts(stores);
  return [contracts, new WorkerReports(stores), new WorkerResults({ ...stores, contracts })] as const;
}

export interface LocalTarnWorkers extends MethodsOf<ReturnType<typeof workerParts>> {}

/** The threads that Tarn commissioned. Each of their rules stands in the part that is named after it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class LocalTarnWorkers {
  constructor(stores: WorkerStores) {
    offerMethods(this, workerParts(stores));
  }
}
