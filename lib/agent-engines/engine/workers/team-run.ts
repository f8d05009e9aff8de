import type { Turn } from "../driver.ts";
import type { ToolRun } from "../tool-run.ts";

/** What a run's workers get from it. */
export type TeamRun = ToolRun & Pick<Turn, "emit" | "callIds" | "record"> & { signal: AbortSignal };
