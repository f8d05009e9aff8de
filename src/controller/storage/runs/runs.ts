import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { Database } from "../database.ts";
import { Asides } from "./asides.ts";
import { ChildRuns } from "./child-runs.ts";
import type { RequeuedListener } from "./current-work.ts";
import { CurrentWork } from "./current-work.ts";
import { EngineProgress } from "./engine-progress.ts";
import { GithubFollowUps } from "./github-follow-ups.ts";
import { NewRuns } from "./new-runs.ts";
import type { PromptChangeListener } from "./prompt-queue.ts";
import { PromptQueue } from "./prompt-queue.ts";
import { PromptRuns } from "./prompt-runs.ts";
import { RunClassifications } from "./run-classifications.ts";
import { RunFinder } from "./run-finder.ts";
import { RunQuestions } from "./run-questions.ts";
import type { RunEndListeners } from "./run-statuses.ts";
import { RunStatuses } from "./run-statuses.ts";
import { ShellEnvs } from "./shell-envs.ts";
import type { InsertAttachmentRows } from "./staged-attachment.ts";

/** Who hears of what becomes of runs. */
type RunListeners = RunEndListeners & RequeuedListener & PromptChangeListener;

function runParts(database: Database, insertAttachmentRows: InsertAttachmentRows, listeners: RunListeners) {
  const finder = new RunFinder(database);
  const shellEnvs = new ShellEnvs(database);
  const newRuns = new NewRuns({ database, finder, shellEnvs, insertAttachmentRows });
  const prompts = new PromptRuns({ database, finder, newRuns });
  return [
    finder,
    shellEnvs,
    prompts,
    new RunStatuses({ database, finder, listeners }),
    new PromptQueue({ database, finder, listeners }),
    new CurrentWork({ database, finder, listeners }),
    new GithubFollowUps({ database, finder, prompts }),
    new ChildRuns({ database, finder, newRuns }),
    new Asides({ database, newRuns }),
    new RunQuestions(database),
    new EngineProgress(database),
    new RunClassifications(database),
  ] as const;
}

export interface Runs extends MethodsOf<ReturnType<typeof runParts>> {}

/** The store of every run of every thread. Each of its rules stands in the part that is named after it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class Runs implements RunListeners {
  /** Called when a run's end is committed. */
  onEnded: (runId: string) => void = () => {};
  /** Called when a worker's end is committed. */
  onWorkerEnded: (runId: string) => void = () => {};
  /**
   * Called when a prompt that a run had taken waits again. Whoever saw the prompt's own run as ended has to forget that,
   * or the events of the turn that it now gets are refused.
   */
  onRequeued: (runId: string) => void = () => {};
  /** Called while a change of a waiting prompt, or with null its deletion, is stored. By throwing it undoes that. */
  onQueuedPromptChanged: PromptChangeListener["onQueuedPromptChanged"] = () => {};

  constructor(database: Database, insertAttachmentRows: InsertAttachmentRows) {
    offerMethods(this, runParts(database, insertAttachmentRows, this));
  }
}
