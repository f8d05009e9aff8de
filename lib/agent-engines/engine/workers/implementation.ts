import type { Slots } from "#shared/slots.ts";
import type { WorkerReport } from "#shared/worker-management/worker-report.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { Place } from "../place.ts";
import type { TeamRun } from "./team-run.ts";
import { cutWorkTree, type Integration } from "./work-tree.ts";
import { text } from "./worker-prompt.ts";
import type { WorkerState } from "./worker-state.ts";

/** Where a worker works, and what it has to know of that. */
export type WorkSite = { place: Place; payload: RunPayload; note: string };

type ImplementationOptions = {
  run: TeamRun;
  payload: RunPayload;
  state: WorkerState;
  signal: AbortSignal;
  /** Lets one worker at a time write in the workspace itself. */
  writers: Slots;
  /** Takes over one result at a time. */
  integrations: Slots;
  /** Has the worker work there, and gives its last words. */
  lead(site: WorkSite): Promise<string>;
};

export type Implementation = { words: string; outcome: Outcome };
type Outcome = Pick<WorkerReport, "outcome" | "mergedFiles" | "discardedFiles" | "conflictedFiles">;

const OUTCOMES: Record<Integration["outcome"], WorkerReport["outcome"]> = {
  applied: "merged",
  conflict: "conflict-unresolved",
  "not-applied": "apply-failed",
  "no-changes": "no-changes",
};

/** Has a worker change files in a checkout of its own, and takes over what it did. */
export async function implement(options: ImplementationOptions): Promise<Implementation> {
  const { run, payload, state, signal, writers, integrations, lead } = options;
  const tree = await cutWorkTree(run, payload);
  if (!tree) {
    state.change({ isolation: "in-place", phase: "queued" });
    return writers.run(async () => {
      signal.throwIfAborted();
      state.change({ phase: "working" });
      const words = await lead({ place: run.place, payload, note: text("in-place") });
      return { words, outcome: { outcome: "merged" } };
    });
  }
  state.change({ isolation: "worktree" });
  const finish = (wanted: "apply" | "save") => integrations.run(() => tree.finish(wanted));
  let words: string;
  try {
    words = await lead({ ...tree, note: text("work-tree", { tree: tree.place.folder }) });
  } catch (error) {
    // A run that ends has no time for this; the checkout stays for the thread's next one.
    if (run.signal.aborted) throw error;
    const integration = await finish("save");
    state.change({ integration });
    const reason = error instanceof Error ? error.message : String(error);
    throw new Error(`${reason}${integration.patchPath ? ` What it had changed is in ${integration.patchPath}.` : ""}`);
  }
  state.change({ phase: "finishing" });
  const integration = await finish("apply");
  state.change({ integration });
  return { words: `${words}\n\n${toldOf(integration)}`, outcome: outcomeOf(integration) };
}

function outcomeOf({ outcome, files }: Integration): Outcome {
  if (outcome === "applied") return { outcome: OUTCOMES[outcome], mergedFiles: files };
  if (outcome === "conflict") return { outcome: OUTCOMES[outcome], conflictedFiles: files };
  return { outcome: OUTCOMES[outcome], ...(files.length > 0 && { discardedFiles: files }) };
}

/** What the lead has to know. */
function toldOf({ outcome, files, fileCount, patchPath }: Integration): string {
  const more = fileCount > files.length ? ` and ${fileCount - files.length} more` : "";
  const names = files.join(", ") + more;
  if (outcome === "applied") return `[Applied to the workspace: ${names}]`;
  if (outcome === "no-changes") return "[It changed no file.]";
  const why = outcome === "conflict" ? "the workspace changed the same lines meanwhile" : "the workspace kept changing";
  return `[Nothing was applied, since ${why}: ${names}. Its changes are in ${patchPath}.]`;
}
