import type { SandboxStarter } from "#ipc/threads.ts";
import { sandboxStarterSchema } from "#ipc/threads.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { titleFromPrompt } from "#shared/product/thread-title.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import { requestHash } from "../canonical-json.ts";
import type { Database } from "../database.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import type { Projects } from "../projects.ts";
import { PROJECT_REMOVED, ProjectRefused } from "../projects.ts";
import { hashWithFiles } from "../runs/new-runs.ts";
import type { Run } from "../runs/run.ts";
import { kindOfTurn } from "../runs/run-kinds.ts";
import type { Runs } from "../runs/runs.ts";
import type { StagedAttachment } from "../runs/staged-attachment.ts";
import type { StarterRequest, ThreadStartRequest } from "./start-requests.ts";
import { starterRequest, threadStartRequest } from "./start-requests.ts";
import type { StarterChoices } from "./starter-choices.ts";
import type { Thread } from "./thread.ts";
import { findThread } from "./thread.ts";
import type { ThreadFinder } from "./thread-finder.ts";
import type { ThreadSettings } from "./thread-settings.ts";

export const THREAD_ID_IN_USE = "This thread id is already in use.";

/** What comes beside the request of a start. Its functions run in the start's transaction and undo it by throwing. */
export type ThreadStartOptions = {
  /** The first prompt's files. */
  attachments?: readonly StagedAttachment[] | undefined;
  firstRunId?: string | undefined;
  runSettings?: ThreadRunSettings | null | undefined;
  /** What the first run is for, when no bot takes its turn with it. */
  kind?: Extract<RunKind, "prompt" | "tarn-work"> | undefined;
  /** The bot whose turn the thread carries; lists leave such a thread out. */
  agent?: { slug: string; bind(threadId: string, runId: string): void } | undefined;
  /** Writes what else belongs to a new start. */
  accepted?: ((threadId: string, runId: string, prompt: string) => void) | undefined;
};

type NewThread = Pick<Thread, "id" | "projectId" | "title"> & {
  [Field in "modeSetting" | "baseBranch" | "folderSource" | "place" | "startDir" | "starterKind"]?:
    | Thread[Field]
    | undefined;
};

type ThreadStartsOptions = {
  database: Database;
  projects: Projects;
  runs: Runs;
  finder: ThreadFinder;
  choices: StarterChoices;
  settings: ThreadSettings;
};

/**
 * How threads begin: each under an id that its caller made, so that a request that comes again finds the thread that it
 * had made.
 */
export class ThreadStarts {
  readonly #options: ThreadStartsOptions;

  constructor(options: ThreadStartsOptions) {
    this.#options = options;
  }

  /** Makes a thread with its first run, or finds what the same request made before. */
  start(
    request: ThreadStartRequest,
    { attachments = [], firstRunId, runSettings, kind = "prompt", agent, accepted }: ThreadStartOptions = {},
  ): { thread: Thread; firstRun: Run; replay: boolean } {
    const start = threadStartRequest.parse(request);
    const { threadId, intent } = start;
    const hash = hashWithFiles(start, attachments);
    const { database, finder, runs, settings } = this.#options;
    return database.transaction(() => {
      const earlier = finder.findStart(threadId);
      if (earlier) {
        if (earlier.requestHash !== hash)
          throw new IdempotencyConflict("This thread id already belongs to a different start request.");
        return { thread: finder.get(threadId), firstRun: runs.get(earlier.firstRunId), replay: true };
      }

      // Later prompts would otherwise change files in a thread that was begun to ask.
      const mode = threadModeSettingSchema.exclude(["auto"]).safeParse(intent.mode).data;
      const title = start.title ?? titleFromPrompt(intent.prompt);
      this.#add({ ...start, id: threadId, title, modeSetting: mode });
      if (start.deliverySettings) settings.setDeliverySettings(threadId, start.deliverySettings);
      if (runSettings !== undefined) settings.setRunSettings(threadId, runSettings);
      const purpose = { kind: agent ? kindOfTurn(agent.slug) : kind };
      const runId = runs.insert(firstRunId ?? runs.newId(), threadId, intent, attachments, purpose).run.id;
      database.sqlite
        .prepare("INSERT INTO thread_starts (thread_id, request_hash, first_run_id, created_at) VALUES (?, ?, ?, ?)")
        .run(threadId, hash, runId, new Date().toISOString());
      accepted?.(threadId, runId, intent.prompt);
      if (agent) {
        database.sqlite.prepare("UPDATE threads SET agent_slug = ? WHERE id = ?").run(agent.slug, threadId);
        database.sqlite.prepare("UPDATE runs SET bot_slug = ? WHERE id = ?").run(agent.slug, runId);
        agent.bind(threadId, runId);
      }
      return { thread: finder.get(threadId), firstRun: runs.get(runId), replay: false };
    });
  }

  /** Makes a titled thread without a run, or finds it. */
  createStarter(request: StarterRequest): { thread: Thread; replay: boolean } {
    const { threadId, projectId, title, kind } = starterRequest.parse(request);
    const { database, finder } = this.#options;
    return database.atomically(() => {
      const earlier = findThread(database.sqlite, threadId);
      if (earlier?.starterKind === kind && earlier.projectId === projectId) return { thread: earlier, replay: true };
      this.#add({ id: threadId, projectId, title, starterKind: kind });
      return { thread: finder.get(threadId), replay: false };
    });
  }

  /** Makes an untitled thread ahead of its first request and keeps the choices for its composer, or finds it. */
  createSandboxStarter(request: SandboxStarter): { thread: Thread; replay: boolean } {
    const starter = sandboxStarterSchema.parse(request);
    const { threadId, runSettings } = starter;
    const { choices, database, finder, settings } = this.#options;
    return database.transaction(() => {
      const earlier = choices.starterChoices(threadId);
      if (earlier) {
        if (requestHash(earlier) !== requestHash(starter))
          throw new IdempotencyConflict("This thread id already belongs to a different starter request.");
        return { thread: finder.get(threadId), replay: true };
      }
      this.#add({ ...starter, id: threadId, title: "" });
      if (runSettings !== undefined) settings.setRunSettings(threadId, runSettings);
      choices.keepStarterChoices(starter);
      return { thread: finder.get(threadId), replay: false };
    });
  }

  #add({
    id,
    projectId,
    title,
    modeSetting = null,
    baseBranch = null,
    folderSource = null,
    place = "sandbox",
    startDir = "",
    starterKind = null,
  }: NewThread): void {
    const { database, projects } = this.#options;
    if (findThread(database.sqlite, id)) throw new IdempotencyConflict(THREAD_ID_IN_USE);
    if (projects.get(projectId).removedAt) throw new ProjectRefused(PROJECT_REMOVED);
    const now = new Date().toISOString();
    database.sqlite
      .prepare(
        `INSERT INTO threads (id, project_id, title, created_at, updated_at, mode_setting, base_branch, folder_source,
           place, start_dir, starter_kind)
         VALUES (:id, :projectId, :title, :now, :now, :modeSetting, :baseBranch, :folderSource, :place, :startDir,
           :starterKind)`,
      )
      .run({ id, projectId, title, now, modeSetting, baseBranch, folderSource, place, startDir, starterKind });
  }
}
