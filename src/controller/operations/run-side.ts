import { z } from "zod";
import type { OperationEntries } from "./entry.ts";
import { entry, executionEntry, noInput } from "./entry.ts";

export const runSideOperations = {
  setCloseMode: executionEntry(z.strictObject({ mode: z.enum(["quit", "update"]) }), (execution, { mode }) => {
    execution.setCloseMode(mode);
    return null;
  }),
  streamsAvailable: entry(noInput, (_controller, _input, execution) => ({ available: execution !== null })),
} satisfies OperationEntries;
