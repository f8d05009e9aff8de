/*
 * Turns the lifecycle events of workers into runs in the database. A start inserts a run and
 * records its credential; an end stores the worker's report, if there is one, and moves the run to
 * its last state. Both sides find the run by an id derived from the parent's id and the worker's,
 * so no table of workers is held in memory. The start has to come before the end and before the
 * worker's usage, since childOf gives null until the run exists.
 */
import type { Log } from "#lib/log.ts";
import { providerOfEngine } from "#shared/engines/engine-id.ts";
import { parseWorkerReportTrailer } from "#shared/worker-management/worker-report.ts";
import type { Usage } from "../../pricing/usage.ts";
import type { RunArtifacts } from "../../storage/run-artifacts.ts";
import { workerRunId } from "../../storage/runs/derived-run-ids.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import { recordRunCredential } from "./run-credential.ts";

const IMPLEMENTER_RESULT = "implementer.result";

type WorkerRunsOptions = {
  runs: Pick<Runs, "find" | "insertWorker" | "transition">;
  usage: Pick<Usage, "record">;
  artifacts: Pick<RunArtifacts, "upsert">;
  /** The agents that the person pays by the token in a run; its workers are paid alike. */
  agentsOnApiKey(runId: string): readonly string[];
  installationId: string;
  log?: Log;
  /** Whoever shows the thread should look again. */
  changed?(threadId: string, runId: string): void;
};

/** Gives each worker that changes files a run of its own under the run that started it. */
export class WorkerRuns {
  readonly #options: WorkerRunsOptions;

  constructor(options: WorkerRunsOptions) {
    this.#options = options;
  }

  /** The run of a worker, if it has one. */
  childOf(parentRunId: string, workerId: string): string | null {
    // The stored parent is compared as well, so a run under this id that has another parent does
    // not pass as the worker's.
    const run = this.#options.runs.find(workerRunId(parentRunId, workerId));
    return run?.parentRunId === parentRunId ? run.id : null;
  }

  /** Takes in that a worker started or ended. What fits no run is only logged. */
  lifecycle(parentRunId: string, payload: Readonly<Record<string, unknown>>): void {
    // Events without a worker's id, or with another state than the four below, change no run.
    const { workerId, state } = payload;
    if (typeof workerId !== "string" || !workerId) return;
    if (state === "started") this.#start(parentRunId, workerId, payload);
    else if (state === "done" || state === "error" || state === "cancelled")
      this.#end(parentRunId, { workerId, state, payload });
  }

  #start(parentRunId: string, workerId: string, payload: Readonly<Record<string, unknown>>): void {
    const { runs, usage, agentsOnApiKey, installationId, log, changed } = this.#options;
    const id = workerRunId(parentRunId, workerId);
    const engineId = textOf(payload["engineId"]);
    const task = { id, parentRunId, prompt: textOf(payload["prompt"]), engineId, model: textOf(payload["model"]) };
    // Without a run nothing more is written here. childOf then keeps giving null, which is what
    // leaves the worker's later calls on the parent.
    const run = runs.insertWorker(task);
    if (!run) {
      const where = "under a run that is not one of its thread's runs";
      log?.(`A worker of run ${parentRunId} started ${where}; its usage stays on that run.`);
      return;
    }
    // An engine id without a known provider counts as ollama. Unless the list of paid agents names
    // it, recordRunCredential books that as local, at a cost of zero.
    const provider = providerOfEngine(engineId) ?? "ollama";
    const onApiKey = agentsOnApiKey(parentRunId);
    // The generation is fixed at 1, so a start that is told twice uses the same writeId,
    // "credential:1".
    recordRunCredential(usage, id, { generation: 1, engineId, provider, installationId, agentsOnApiKey: onApiKey });
    changed?.(run.threadId, id);
  }

  #end(
    parentRunId: string,
    end: { workerId: string; state: "done" | "error" | "cancelled"; payload: Readonly<Record<string, unknown>> },
  ): void {
    const { runs, artifacts, log, changed } = this.#options;
    const id = this.childOf(parentRunId, end.workerId);
    if (!id) {
      log?.(`Run ${parentRunId} reported the end of a worker it never started; nothing to end.`);
      return;
    }
    // The first end wins. A later one would otherwise replace the report and the state of a
    // finished run.
    if (runs.find(id)?.status !== "running") return;
    // A report is looked for whatever the end state is, so a failed or cancelled worker can leave
    // one too. An end without a report still ends the run.
    const report = parseWorkerReportTrailer(textOf(end.payload["finalMessage"]));
    if (report) artifacts.upsert(id, IMPLEMENTER_RESULT, report);
    // textOf turns a missing message into an empty string, hence || and not ??. The text is passed
    // on for the state "error" alone.
    const message = textOf(end.payload["errorMessage"]) || "The implementer worker failed.";
    const { threadId } = runs.transition(id, end.state, end.state === "error" ? message : undefined);
    changed?.(threadId, id);
  }
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
