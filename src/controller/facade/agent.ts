/*
 * Carries out what a person asks of Tarn and what Tarn's turns ask for themselves, by putting the
 * storage classes to work in the right order. Each operation passes through the admission, so a
 * close refuses it or waits for it. The person's changes go through one private helper that also
 * announces them, so that waiting turns can be taken up. Commissions and steering messages first
 * establish the calling turn and its rights, then look for an earlier identical request, and store
 * something only when there is none. The class keeps no state beyond its options; what makes
 * repeats harmless is in the stores.
 */
import { randomUUID } from "node:crypto";
import type { z } from "zod";
import type { RunIntent } from "#ipc/runs.ts";
import type { TarnScope, tarn } from "#ipc/tarn.ts";
import type { TarnAutonomyCommand, TarnAutonomySettings, TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import type { TarnWorkerReview } from "#ipc/tarn-workers.ts";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { tarnToolArgs } from "#lib/mcp/tools/coordination.ts";
import type { RunAttachments } from "../storage/attachments.ts";
import type { Database } from "../storage/database.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { AcceptedRun } from "../storage/runs/new-runs.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { StagedAttachment } from "../storage/runs/staged-attachment.ts";
import type { LocalTarnAutonomy } from "../storage/tarn/autonomy.ts";
import type { LocalTarn } from "../storage/tarn/local-tarn.ts";
import type { LocalTarnWorkers } from "../storage/tarn/local-tarn-workers.ts";
import { TarnRefused } from "../storage/tarn/refused.ts";
import type { TarnScopes } from "../storage/tarn/scopes.ts";
import type { TurnQueue } from "../storage/tarn/turn-queue.ts";
import type { Thread } from "../storage/threads/thread.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Admission } from "./admission.ts";
import type { ForumFacade } from "./forum.ts";
import { acceptGoalPrompt } from "./goal-prompts.ts";
import type { Listeners } from "./listeners.ts";
import { withAttachments } from "./with-attachments.ts";

/**
 * The arguments as the tool's schema gives them after parsing, not as the caller sent them.
 */
type ToolArgs<Tool extends keyof typeof tarnToolArgs> = z.output<(typeof tarnToolArgs)[Tool]>;

/** A thread that a turn commissions. */
export type WorkstreamStart = ToolArgs<"tarn_start_thread"> & {
  engineId: string;
  /**
   * Compared with the hash stored for the same requestKey: an equal one makes this a repeat, a
   * different one is refused.
   */
  requestHash: string;
  /** The turn's run. */
  callerRunId: string;
  /**
   * Used only for a new commission. A repeat gets the thread that the first request began,
   * whatever id stands here.
   */
  threadId: string;
};

/** What a turn says to a thread that it commissioned. */
export type SteeringMessage = Omit<ToolArgs<"tarn_message_thread">, "requestKey"> & {
  callerRunId: string;
  /** Made from the request's key, so that a repeated request names the same run. */
  runId: string;
};

/** A waiting turn that is to begin. */
export type TarnTurnStart = {
  /**
   * Has to be pending in the queue when the start is tried, or nothing begins.
   */
  turnId: string;
  projectId: string;
  prompt: string;
  /** What goes with the prompt. */
  files?: readonly ModelAttachment[];
  engineId: string;
  /** The last turn that the prompt has seen; all up to it count as answered. */
  capturedThrough: number;
};

type AgentFacadeOptions = {
  admission: Admission;
  attachments: RunAttachments;
  database: Database;
  forumFacade: ForumFacade;
  goals: LocalGoals;
  listeners: Listeners;
  runs: Runs;
  tarn: LocalTarn;
  tarnAutonomy: LocalTarnAutonomy;
  tarnScopes: TarnScopes;
  tarnTurns: TurnQueue;
  tarnWorkers: LocalTarnWorkers;
  threads: Threads;
};

/** What the person does with the application's own agent, and what its turns do by themselves. */
export class AgentFacade {
  readonly #options: AgentFacadeOptions;

  constructor(options: AgentFacadeOptions) {
    this.#options = options;
  }

  /** Turns Tarn on in a scope. One that was paused goes on. */
  enableTarn(scope: TarnScope): Promise<{ projectId: string }> {
    return this.#change(async () => {
      const { tarnAutonomy, tarnScopes } = this.#options;
      const enabled = await tarnScopes.enable(scope);
      // Written only when the state differs, so enabling an active scope leaves its autonomy state
      // alone.
      if (tarnAutonomy.settings(tarnScopes.key(scope)).state !== "active") tarnAutonomy.setState(scope, "active");
      return enabled;
    });
  }

  async sendToTarn(message: z.input<(typeof tarn)["tarn.send"]["request"]>) {
    const { summons, ...posted } = await this.#change(() => this.#options.tarn.send(message));
    // Follows once the post is stored and its admitted operation has ended. The summons are for
    // the forum alone and are kept out of the result.
    this.#options.forumFacade.afterForumPost(posted.topicId, summons);
    return posted;
  }

  tarnAutonomySet({ settings, ...scope }: TarnScope & { settings: TarnAutonomySettings }): Promise<TarnAutonomyView> {
    return this.#change(async () => {
      const { tarnAutonomy, tarnScopes } = this.#options;
      // Validation comes before the scope is enabled, so settings that it rejects don't leave the
      // scope turned on.
      const wanted = tarnAutonomy.validateSettings(settings, tarnAutonomy.settings(tarnScopes.key(scope)));
      await tarnScopes.enable(scope);
      tarnAutonomy.set(scope, wanted);
      return tarnAutonomy.view(scope);
    });
  }

  tarnAutonomyCommand({ action, force = false, requestId, ...scope }: TarnAutonomyCommand): Promise<TarnAutonomyView> {
    return this.#change(async () => {
      const { tarnAutonomy, tarnScopes } = this.#options;
      if (action === "run_now") {
        const scopeKey = tarnScopes.key(scope);
        // A manual review doesn't wake a paused or disabled scope; the person has to resume it
        // first.
        if (tarnAutonomy.settings(scopeKey).state !== "active")
          throw new TarnRefused("Resume Tarn before running a review now.");
        tarnAutonomy.enqueue(scopeKey, "manual", "Manual review", requestId, force);
        tarnAutonomy.materialize();
      } else {
        // Resuming is the one command here that also enables the scope. Pausing and disabling only
        // set the state.
        if (action === "resume") await tarnScopes.enable(scope);
        tarnAutonomy.setState(scope, STATE_AFTER[action]);
      }
      return tarnAutonomy.view(scope);
    });
  }

  async reviewTarnWorker({ threadId, expectedLatestRunId, action, reason, ...scope }: TarnWorkerReview) {
    const reviewed = await this.#change(() =>
      this.#options.tarnWorkers.review({ scope }, { threadId, expectedLatestRunId, action, reason }),
    );
    // Reached only when the review was accepted; a refusal throws above and nobody is notified.
    this.#options.listeners.notifyChanged(threadId);
    return reviewed;
  }

  /** Begins a thread that a turn commissions, or finds the one that the same request began. */
  startTarnWorkstream(request: WorkstreamStart): Promise<{ thread: Thread; firstRun: Run; replay: boolean }> {
    const { admission, listeners, runs, tarn, tarnWorkers, threads } = this.#options;
    // The action contains no await, so no other request can run between the lookup of the key and
    // the start of the thread.
    return admission.admit(() => {
      const { callerRunId, engineId, mode, projectId, prompt, requestKey, runSettings, threadId, title } = request;
      const turn = tarn.forRun(callerRunId);
      tarn.authorizedProject(turn, projectId);
      // Keys count within a scope: the same requestKey from a turn of another scope is a different
      // commission.
      const earlier = tarnWorkers.ofRequestKey(turn.scopeKey, requestKey);
      if (earlier) {
        // If key "a" began thread T with hash 1, then "a" with hash 1 gives T and replay true,
        // while "a" with hash 2 is refused.
        if (earlier.requestHash !== request.requestHash)
          throw new TarnRefused("This requestKey already belongs to a different commission.");
        const [firstRun] = runs.listForThread(earlier.threadId);
        return { thread: threads.get(earlier.threadId), firstRun: firstRun!, replay: true };
      }
      // Comes after the lookup on purpose of order: a repeat still gets its thread when the turn
      // may no longer commission a new one.
      tarn.assertMayCommission(turn);
      const started = threads.start(
        { threadId, projectId, title, intent: { prompt, mode, engineId } },
        {
          kind: "tarn-work",
          runSettings,
          // Registers the whole request, including the key and the hash by which a later repeat is
          // recognized.
          accepted() {
            tarnWorkers.register(request);
            // The conversation speaks of the thread by this name.
            threads.seedClassifiedTitle(threadId, title);
          },
        },
      );
      listeners.notifyAccepted(threadId);
      return started;
    });
  }

  /** Sends a commissioned thread what a turn has to say, which its agent takes in as it works. */
  submitTarnMessage(request: SteeringMessage): Promise<AcceptedRun> {
    const { admission, database, goals, listeners, runs, tarn, tarnAutonomy, tarnWorkers, threads } = this.#options;
    return admission.admit(() => {
      const { callerRunId, expectedLatestRunId, message, runId, threadId } = request;
      const turn = tarn.forRun(callerRunId);
      // Stands before the lookup of an earlier run, so unlike a repeated commission, a repeated
      // message is refused too when changes are not allowed.
      tarnAutonomy.assertMutationAllowed(turn);
      tarn.authorizedProject(turn, threads.get(threadId).projectId);
      const worker = tarnWorkers.ofThread(threadId);
      // One comparison covers two cases: a thread that nobody commissioned has no worker and
      // yields undefined, and a worker of another scope has a different key.
      if (worker?.scopeKey !== turn.scopeKey)
        throw new TarnRefused("This conversation did not commission that thread.");
      // Must precede the checks below. Once the message is stored, its own run can be the newest
      // prompt, so a repeat with the old expectedLatestRunId would fail there instead of getting
      // its run back.
      const earlier = runs.find(runId);
      if (earlier) {
        if (earlier.threadId !== threadId || earlier.intent.prompt !== message)
          throw new TarnRefused("This requestKey already belongs to different direction.");
        return { run: earlier, replay: true };
      }
      if (worker.stopped || worker.reviewState !== "open")
        throw new TarnRefused(
          "This workstream was stopped or reviewed. New work needs a new explicit human direction and commission.",
        );
      // Guards against steering on an outdated view. If the turn last read run A and a prompt B
      // has come since, A no longer matches and the turn has to read again.
      const newest = runs.listPrompts(threadId).at(-1);
      if (newest?.id !== expectedLatestRunId)
        throw new TarnRefused("This thread has newer direction. Read it again before steering it.");

      // The message runs with the choices of the newest prompt. Only a missing engine is replaced,
      // by that of the calling run; the other choices may stay undefined.
      const { engineId = runs.get(callerRunId).intent.engineId, model, reasoningLevel, speed } = newest.intent;
      // The mode that the newest run was given wins over the one it asked for, and "asking" is the
      // last resort.
      const intent: RunIntent = {
        prompt: message,
        engineId,
        model,
        reasoningLevel,
        speed,
        mode: newest.mode ?? newest.intent.mode ?? "asking",
        queueIntent: "current_work",
      };
      // The run and the goal's acceptance of it are stored together or not at all, and listeners
      // hear of them only afterwards.
      const accepted = database.transaction(() => {
        const stored = runs.insert(runId, threadId, intent, [], { kind: "tarn-work" });
        acceptGoalPrompt(goals, threadId, runId, message);
        return stored;
      });
      listeners.notifyAccepted(threadId);
      return accepted;
    });
  }

  /** Begins a turn in a hidden thread of its own; null when it may not start now. */
  startTarnTurn({ turnId, projectId, prompt, files, engineId, capturedThrough }: TarnTurnStart) {
    const { admission, attachments, listeners, runs, tarnAutonomy, tarnScopes, tarnTurns, threads } = this.#options;
    // Chosen up front because the attachments are handled under the run's id before the thread
    // exists.
    const runId = runs.newId();
    const threadId = randomUUID();
    // Called with the files already staged. The turn is looked up here and not earlier, so the
    // decision rests on its state at the moment of the start.
    const start = (staged: StagedAttachment[]) => {
      const turn = tarnTurns.get(turnId);
      // A scope has one running turn at a time; a turn that was cancelled or already begun is no
      // longer pending.
      if (turn?.status !== "pending" || tarnTurns.hasRunning(turn.scopeKey)) return NOT_NOW;
      if (tarnAutonomy.settings(turn.scopeKey).state !== "active") return NOT_NOW;
      // By this the person knows it while it waits for its place among the runs.
      const title = tarnScopes.topicTitle(tarnScopes.ofKey(turn.scopeKey)!);
      return threads.start(
        { threadId, projectId, title, intent: { prompt, engineId, mode: "asking" } },
        {
          attachments: staged,
          firstRunId: runId,
          agent: {
            slug: COORDINATOR_BOT,
            bind(thread, run) {
              // Throwing keeps the next line from counting turns as answered for a run that the
              // queue did not take.
              if (!tarnTurns.bind(turnId, thread, run)) throw new Error("Tarn reply is no longer pending.");
              tarnAutonomy.started(turn, capturedThrough);
            },
          },
        },
      );
    };
    return admission.admit(async () => {
      // A replay here is either NOT_NOW or a start that was made before. Both give null, and no
      // listener is told of a new run.
      if ((await withAttachments(attachments, runId, files, start)).replay) return null;
      listeners.notifyAccepted(threadId);
      return { threadId, runId };
    });
  }

  /** Lets what came of it be taken up: the turns that may start now. */
  async #change<Result>(action: () => Result | Promise<Result>): Promise<Result> {
    // An action that throws skips the notification, so only changes that went through are
    // announced.
    const result = await this.#options.admission.admit(action);
    this.#options.listeners.notifyTarnPosted();
    return result;
  }
}

/** The files of such a start go again, as those of a repeated one. */
const NOT_NOW = { replay: true };
/**
 * Covers every command except run_now, which leaves the state as it is.
 */
const STATE_AFTER = { pause: "paused", resume: "active", disable: "disabled" } as const;
