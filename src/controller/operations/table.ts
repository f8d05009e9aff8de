import type { OperationEntries } from "./entry.ts";
import { installationOperations } from "./installation.ts";
import { projectOperations } from "./projects.ts";
import { runSideOperations } from "./run-side.ts";
import { runOperations } from "./runs.ts";
import { threadOperations } from "./threads.ts";
import { workspaceOperations } from "./workspace.ts";

/** What the controller answers. Each theme keeps its entries in a file of its own. */
export const operations: OperationEntries = {
  ...projectOperations,
  ...installationOperations,
  ...threadOperations,
  ...runOperations,
  ...workspaceOperations,
  ...runSideOperations,
};
