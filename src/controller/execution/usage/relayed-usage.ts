import { parseRelayedRunUsage } from "#lib/agent-engines/usage-relay.ts";
import type { AdvisorLifecycleEntry } from "#lib/agent-runs/run-roles.ts";
import type { Usage } from "../../pricing/usage.ts";
import type { ModelCall } from "../../pricing/usage-write.ts";
import type { WorkerRuns } from "./worker-runs.ts";

type Ledger = Pick<Usage, "record">;

/** What an engine tells of one worker belongs to the worker's own run. */
const OF_WORKERS: readonly string[] = ["modelCall", "subagent"];

/**
 * Adds what an engine relayed to the ledger of its run, or of the worker's run that it is about. "invalid" says that it
 * is no usage.
 */
export function recordRelayedUsage(
  usage: Ledger,
  runId: string,
  raw: unknown,
  workers?: Pick<WorkerRuns, "childOf" | "lifecycle">,
): "invalid" | "stored" | "replay" {
  const relayed = parseRelayedRunUsage(raw);
  if (!relayed) return "invalid";
  const { kind, payload, writeId } = relayed;
  if (kind === "workerLifecycle") workers?.lifecycle(runId, payload);
  const { workerId } = payload;
  const isOfWorker = OF_WORKERS.includes(kind) && typeof workerId === "string" && workerId !== "";
  const child = isOfWorker ? workers?.childOf(runId, workerId) : null;
  const target = child ?? runId;
  // The ledger checks what it is given.
  const isNew =
    kind === "modelCall"
      ? usage.record(target, { kind, writeId, payload: (child ? withoutRole(payload) : payload) as ModelCall })
      : usage.record(target, { kind: "direct", writeId, payload: { kind, payload } });
  return isNew ? "stored" : "replay";
}

/** On its own run a worker's call is no helper's. */
function withoutRole({ role: _, ...call }: Record<string, unknown>): Record<string, unknown> {
  return call;
}

/** Records what became of the advisor that a run was to have. */
export function recordAdvisorLifecycle(usage: Ledger, runId: string, entry: AdvisorLifecycleEntry): void {
  const payload = { ...entry, ts: Date.now() };
  usage.record(runId, {
    kind: "direct",
    writeId: `advisor-lifecycle:${entry.state}`,
    payload: { kind: "advisorLifecycle", payload },
  });
}
