import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { Log } from "#lib/log.ts";
import { tarnTurnBriefing } from "#lib/tarn/turn-briefing.ts";
import { cutText } from "#shared/cut-text.ts";
import { FORUM_BODY_MAX } from "#shared/forum/vocab.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Controller } from "../../facade/controller.ts";
import { NO_REPLY } from "../../storage/tarn/turn-cycles.ts";
import type { TarnTurn } from "../../storage/tarn/turn-queue.ts";
import { turnEngine } from "../turns/turn-engine.ts";
import { TurnRounds } from "../turns/turn-rounds.ts";

const NO_MODEL =
  "Choose a default model in Settings → Thread defaults, or start a thread with a model, then send a message to Tarn again.";

const LOOK_AGAIN_MS = 60_000;

export type TarnTurnsOptions = {
  controller: Pick<
    Controller,
    | "afterForumPost"
    | "database"
    | "forum"
    | "forumAttachments"
    | "isClosing"
    | "projects"
    | "runs"
    | "settings"
    | "startTarnTurn"
    | "tarn"
    | "tarnAutonomy"
    | "tarnScopes"
    | "tarnTurns"
    | "tarnWorkers"
    | "threads"
  >;
  /** What a turn in the project would have to wait for now, or null. */
  whyNotNow(projectId: string, engineId: string): Promise<string | null>;
  /** Stops a run of any kind. */
  cancelRun(runId: string, reason?: string): Promise<unknown>;
  /** Whoever shows how Tarn fares should look again. */
  changed(): void;
  log: Log;
};

/** Has Tarn answer in its conversations, one turn at a time in each, and tells these how its workers fare. */
export class TarnTurns {
  readonly #options: TarnTurnsOptions;
  readonly #rounds: TurnRounds;
  /** By scope, the turn that waits for Docker or its model, and since when. */
  readonly #notReady = new Map<string, { turnId: string; reason: string; since: number }>();

  constructor(options: TarnTurnsOptions) {
    this.#options = options;
    this.#rounds = new TurnRounds(options.controller, () => this.#round());
  }

  /** No turn starts any more. */
  close(): void {
    this.#rounds.close();
  }

  /**
   * Stops what may not go on, settles the turns whose runs have ended, tells of the workers, and starts the turns that may
   * start now. It goes by what is stored alone, so that it also takes up what a crash or a failure left. Never fails.
   */
  dispatch(): Promise<void> {
    return this.#rounds.ask();
  }

  #round(): Promise<void> {
    const { tarnTurns } = this.#options.controller;
    return this.#apart("Could not look after Tarn's work.", async () => {
      await this.#apart("Could not stop what Tarn is at.", () => this.#callOff());
      for (const runId of tarnTurns.endedRunIds())
        await this.#apart("Could not settle a turn of Tarn.", () => this.#settle(runId));
      await this.#hearWorkers();
      for (const turn of tarnTurns.candidates()) {
        if (this.#rounds.isStopping) return;
        await this.#apart("Tarn could not start its reply.", () => this.#start(turn));
      }
    });
  }

  /** What fails for one must not hold up the others; the next look tries it again. */
  async #apart(failure: string, step: () => unknown): Promise<void> {
    try {
      await step();
    } catch (error) {
      if (!this.#rounds.isStopping) this.#options.log(failure, error);
    }
  }

  async #start(turn: TarnTurn): Promise<void> {
    const { controller } = this.#options;
    const { forum, forumAttachments, startTarnTurn, tarnAutonomy, tarnTurns } = controller;
    const { id: turnId, origin, projectId, scopeKey } = turn;
    try {
      const engineId = turnEngine(controller);
      const reason = tarnAutonomy.assertCycleAllowed(scopeKey, origin);
      if (reason !== null) return this.#hold(scopeKey, reason);
      if (engineId === null) throw new Error(NO_MODEL);
      if (!(await this.#isReady(turn, engineId))) return;
      const capturedThrough = tarnTurns.newestRow(scopeKey);
      const prompt = this.#briefing(turn, engineId);
      const message = forum.get(turn.topicId!, null).posts.find(({ id }) => id === turn.postId);
      const files = message?.author.userId ? await forumAttachments.forPrompt(projectId, message.body) : [];
      if (await startTarnTurn({ turnId, projectId, prompt, files, engineId, capturedThrough })) void this.#rounds.ask();
    } catch (error) {
      if (this.#rounds.isStopping) return;
      const message = sentenceOf(error, "The turn could not start.");
      if (tarnTurns.failPending(turnId, message)) tarnAutonomy.failedTurn(turn, message);
      void this.#rounds.ask();
      this.#options.changed();
      throw error;
    }
  }

  /**
   * Whether all is there that a turn needs. One that began without it would fail, and after a few tries wait for a day. To
   * look starts programs, so a turn that waits is looked at once a minute; a new message is at once.
   */
  async #isReady({ id, projectId, scopeKey }: TarnTurn, engineId: string): Promise<boolean> {
    const before = this.#notReady.get(scopeKey);
    const isRecent = before?.turnId === id && Math.abs(Date.now() - before.since) < LOOK_AGAIN_MS;
    const reason = isRecent ? before.reason : await this.#options.whyNotNow(projectId, engineId);
    if (reason === null) this.#notReady.delete(scopeKey);
    else {
      if (!isRecent) this.#notReady.set(scopeKey, { turnId: id, reason, since: Date.now() });
      this.#hold(scopeKey, reason);
    }
    return reason === null;
  }

  #hold(scopeKey: string, reason: string): void {
    const { changed, controller } = this.#options;
    const isNews = controller.tarnAutonomy.blockedReason(scopeKey) !== reason;
    controller.tarnAutonomy.block(scopeKey, reason);
    if (isNews) changed();
  }

  #briefing(turn: TarnTurn, engineId: string): string {
    const { forum, projects, tarn, tarnAutonomy, tarnScopes } = this.#options.controller;
    const { humanPostId, origin, postId, scopeKey } = turn;
    const scope = tarnScopes.scopeOf(turn);
    const { posts, projectName, title: topicTitle } = forum.get(turn.topicId!, null);
    const { autonomy, direction, maxInFlight } = tarnAutonomy.settings(scopeKey);
    return tarnTurnBriefing({
      origin,
      mandate: { autonomy, direction, maxInFlight, inFlight: tarnAutonomy.inFlight(scopeKey) },
      projectName: scope.projectId ? projectName : null,
      topicTitle,
      posts,
      postId,
      humanPostId,
      projects: projects.list().filter(({ id, removedAt }) => !removedAt && id === (scope.projectId ?? id)),
      engineId,
      work: tarn.overview(scope),
    });
  }

  async #callOff(): Promise<void> {
    const { cancelRun, controller } = this.#options;
    await Promise.all(controller.tarnAutonomy.callOff().map(({ runId, reason }) => cancelRun(runId, reason)));
  }

  /** Ends a turn whose run is over: answered if it posted, or else said anything at last. */
  #settle(runId: string): void {
    const { changed, controller, log } = this.#options;
    const { runs, tarnAutonomy, tarnTurns, tarnWorkers } = controller;
    const run = runs.get(runId);
    let problem = run.errorMessage ?? NO_REPLY;
    // What a run said before it failed is no answer.
    const words = run.status === "error" ? null : tarnWorkers.finalMessage(runId)?.trim();
    if (words && tarnTurns.replyOf(runId) === null) {
      try {
        this.#post(tarnTurns.ofRun(runId)!.topicId!, words, runId);
      } catch (error) {
        log("Could not post Tarn's reply.", error);
        problem = sentenceOf(error, NO_REPLY);
      }
    }
    // Nothing follows on a reply but the end of the turn. Whatever goes wrong there, another turn would only say it again.
    const isAnswered = tarnTurns.replyOf(runId) !== null;
    tarnAutonomy.settled(runId);
    tarnTurns.end(runId, isAnswered ? null : problem);
    changed();
  }

  #post(topicId: string, words: string, sourceRunId: string): void {
    const { afterForumPost, forum } = this.#options.controller;
    const body = cutText(words, FORUM_BODY_MAX);
    const { summons } = forum.reply({ topicId, body, author: { botSlug: COORDINATOR_BOT }, sourceRunId });
    afterForumPost(topicId, summons);
  }

  /** Tells the conversations what workers ask, and what they came to once nothing follows by itself. */
  async #hearWorkers(): Promise<void> {
    const { runs, tarnWorkers, threads } = this.#options.controller;
    await this.#apart("Could not tell what Tarn's workers ask.", () => tarnWorkers.recordQuestions());
    for (const runId of tarnWorkers.unreportedRunIds()) {
      if (!threads.isAtRest(runs.get(runId).threadId)) continue;
      await this.#apart("Could not tell how a worker of Tarn fared.", () =>
        tarnWorkers.report(runId, tarnWorkers.finalMessage(runId)),
      );
    }
  }
}
