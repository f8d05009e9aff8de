import { isReadOnlyThread } from "#lib/agent-runs/mode-resolution.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Controller } from "../facade/controller.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Thread } from "../storage/threads/thread.ts";
import type { ModelServices } from "./services.ts";

type ReadinessOptions = {
  controller: Pick<Controller, "projects" | "runs" | "spend" | "threads">;
  gate: ModelServices["gate"];
  /** Whether Docker answers now. Never fails. */
  dockerRuns(): Promise<boolean>;
};

export const WAITS_FOR_DOCKER = "Waits for Docker";
const WAITS_FOR_MODE = "Waits for another mode: this thread only answers or plans";

/** Tells whether all is there that a thread needs to work: its folder, Docker, the model, and money for it. */
export class Readiness {
  readonly #options: ReadinessOptions;

  constructor(options: ReadinessOptions) {
    this.#options = options;
  }

  /** What the run has to wait for now, or null. The person may have set its thread otherwise while it waited. */
  async whyNotRun({ intent, kind, mode, startedAt, threadId }: Run): Promise<string | null> {
    const { modeSetting } = this.#options.controller.threads.get(threadId);
    const isNewTurn = kind === "goal-turn" && startedAt === null;
    if (isNewTurn && mode === "implementing" && isReadOnlyThread(modeSetting)) return WAITS_FOR_MODE;
    return this.whyNotNow(threadId, intent.engineId);
  }

  /** What a run of the thread would have to wait for now, or null. Without a model it is asked for the thread's latest one. */
  whyNotNow(threadId: string, engineId = this.#latestEngine(threadId)): Promise<string | null> {
    return this.whyNotIn(this.#options.controller.threads.get(threadId), engineId);
  }

  /** `whyNotNow` for a thread that is still to begin. */
  async whyNotIn({ place, projectId }: Pick<Thread, "place" | "projectId">, engineId: string): Promise<string | null> {
    const { controller, dockerRuns, gate } = this.#options;
    try {
      await controller.projects.assertGrant(projectId);
    } catch (error) {
      return `Waits for the project's folder: ${sentenceOf(error, "it can't be opened.")}`;
    }
    if (place === "sandbox" && !(await dockerRuns())) return WAITS_FOR_DOCKER;
    const model = await gate(engineId);
    // Only now it is known whether an agent works on an API key.
    const unpaid = controller.spend.whyNotStart(engineId);
    if (unpaid !== null) return unpaid;
    return model.ok ? null : `Waits for the model: ${model.message}`;
  }

  #latestEngine(threadId: string): string {
    const runs = this.#options.controller.runs.listForThread(threadId);
    return runs.findLast(({ intent }) => intent.engineId)?.intent.engineId ?? "";
  }
}
