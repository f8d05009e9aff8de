import type { OperationEntries } from "./entry.ts";
import { installationOperations } from "./installation.ts";
import { runSideOperations } from "./run-side.ts";

/** What the controller answers. Each theme keeps its entries in a file of its own. */
export const operations: OperationEntries = {
  ...installationOperations,
  ...runSideOperations,
};
