import { systemBotName } from "#lib/bots/bot-seeds.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { CHAIN_NOTICE_HEADING } from "#lib/forum-agents/schema.ts";
import type { Summons } from "#lib/forum-agents/summons.ts";
import { withoutSummons } from "#lib/forum-agents/summons.ts";
import { turnBriefing } from "#lib/forum-agents/turn-briefing.ts";
import type { Log } from "#lib/log.ts";
import { quoted } from "#lib/quoted.ts";
import { accountName } from "#lib/runtime/account-name.ts";
import { cutText } from "#shared/cut-text.ts";
import { FORUM_AGENT_SLUGS } from "#shared/forum-agents/roster.ts";
import { forumTopicLink } from "#shared/links/forum-link.ts";
import { CUT_OFF_CAUSES } from "#shared/product/run-rules.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Controller } from "../../facade/controller.ts";
import { wireframeAnnotationContext } from "../../storage/comments/wireframe-annotations.ts";
import type { ForumMention } from "../../storage/forum/mentions.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { finalMessage } from "../../streams/run-reads.ts";
import { NO_TURN_MODEL, turnEngine } from "./turn-engine.ts";
import { TurnRounds } from "./turn-rounds.ts";

/** How many of a topic's posts a specialist is given. */
const TURN_POST_WINDOW = 60;
/** A shorter final message is a remark, no answer. */
const MIN_SALVAGE_CHARS = 120;
const MOST_SALVAGED = 60_000;
const NOTICE_SPACING_MS = 24 * 60 * 60_000;
const WIREFRAME_HEADING = "Wireframe annotations currently attached to this thread:\n";

const SALVAGED = "salvaged from the turn transcript";
const SALVAGED_NOTE =
  "_Recovered from this turn's transcript — it finished without publishing, so this is its working answer rather than a reply written for the topic._";
const SILENT = "The run finished without posting a reply, and left nothing worth publishing.";
const TOPIC_GONE = "The topic disappeared before the turn started.";
const EXPIRED = "Recovered an expired dispatch claim";
const CUT_SHORT = "Tarnwick closed during the turn, which begins anew.";
const CUT_SHORT_TWICE = "Tarnwick closed twice before the answer was there.";

type ForumTurnsOptions = {
  controller: Pick<
    Controller,
    | "afterForumPost"
    | "database"
    | "forum"
    | "forumAttachments"
    | "forumMentions"
    | "isClosing"
    | "runs"
    | "settings"
    | "startForumTurn"
  >;
  bus: RunBus;
  log: Log;
};

type EndedTurn = ReturnType<Controller["forumMentions"]["runningWithEndedRuns"]>[number];

/** Has the specialists answer whom a forum post summons: each turn in a hidden thread of its own. */
export class ForumTurns {
  readonly #options: ForumTurnsOptions;
  readonly #rounds: TurnRounds;

  constructor(options: ForumTurnsOptions) {
    this.#options = options;
    this.#rounds = new TurnRounds(options.controller, () => this.#round());
  }

  /** A post summoned specialists, or a limit kept one from being summoned. */
  async posted(topicId: string, { notice }: Summons): Promise<void> {
    if (this.#rounds.isStopping) return;
    if (notice) this.#postNotice(topicId, notice);
    await this.dispatch();
  }

  /** Takes up the turns that the last controller left. */
  async recover(): Promise<void> {
    this.#options.controller.forumMentions.releaseExpiredClaims(EXPIRED, true);
    await this.dispatch();
  }

  /** No turn starts any more. */
  close(): void {
    this.#rounds.close();
  }

  /** Settles the turns whose runs have ended, and starts those that may start now. */
  dispatch(): Promise<void> {
    return this.#rounds.ask();
  }

  async #round(): Promise<void> {
    const { controller, log } = this.#options;
    const { forumMentions } = controller;
    for (const turn of forumMentions.runningWithEndedRuns()) this.#settleApart(turn);
    for (const { id, targetBotSlug } of forumMentions.startable()) {
      if (this.#rounds.isStopping) return;
      await this.#start(id).catch((error) => log(`Could not start the ${targetBotSlug} turn.`, error));
    }
  }

  async #start(id: string): Promise<void> {
    const { controller, log } = this.#options;
    const { forum, forumAttachments, forumMentions } = controller;
    const turn = forumMentions.claim(id);
    if (!turn) return;
    const { targetBotSlug: slug, topicId } = turn;
    const claimedAt = turn.claimedAt!;
    const projectId = forum.topicProject(topicId);
    if (projectId === null) return forumMentions.settle(id, "skipped", TOPIC_GONE);
    try {
      const engineId = turnEngine(controller);
      if (engineId === null) return this.#giveUp(turn, { status: "failed", detail: NO_TURN_MODEL });
      const { prompt, request } = this.#briefing(turn);
      const files = await forumAttachments.forPrompt(projectId, request);
      const start = { mentionId: id, claimedAt, projectId, slug, prompt, files, engineId };
      const started = await controller.startForumTurn(start);
      if (!started) log(`The ${slug} turn lost its claim before it started.`);
    } catch (error) {
      if (this.#rounds.isStopping) return forumMentions.release(id, claimedAt);
      this.#giveUp(turn, { status: "failed", detail: sentenceOf(error, "The turn could not start.") });
      throw error;
    }
  }

  /** The prompt of a turn, and what it is asked there. */
  #briefing({ depth, mentionedByBotSlug, postId, targetBotSlug: handle, topicId }: ForumMention) {
    const { database, forum } = this.#options.controller;
    const { posts, projectName, title, topicType } = forum.get(topicId, null);
    const person = accountName() || "You";
    const nameOf = ({ author }: (typeof posts)[number]) => author.name ?? person;
    const summoning = posts.find(({ id }) => id === postId) ?? posts.at(-1);
    // A specialist had asked, and a limit held the turn until the person wrote. What they wrote decides how it goes on.
    const isPickedUp = mentionedByBotSlug !== null && depth === 0;
    const word = isPickedUp ? posts.findLast(({ author }) => author.userId !== null) : undefined;
    // An agent's request is quoted like its posts: it could else go on in the person's name.
    const asked = summoning?.author.botSlug ? quoted(summoning.body.trim()) : (summoning?.body ?? title);
    const request = word ? `${asked.trim()}\n\n${person} has written since, which comes first:\n\n${word.body}` : asked;
    const annotations = ({ body, sourceThreadId }: (typeof posts)[number]) =>
      sourceThreadId && body.includes("type=twireframe")
        ? wireframeAnnotationContext(database, sourceThreadId).replace(WIREFRAME_HEADING, "")
        : undefined;
    const prompt = turnBriefing({
      handle,
      title,
      topicType,
      projectName,
      topicLink: forumTopicLink(topicId),
      summoner: summoning ? nameOf(summoning) : "someone",
      request,
      depth,
      specialists: FORUM_AGENT_SLUGS.map((slug) => ({ slug, name: nameOfBot(slug) })),
      posts: posts.slice(-TURN_POST_WINDOW).map((post) => ({
        id: post.id,
        author: nameOf(post),
        isBot: post.author.botSlug !== null,
        body: post.body,
        createdAt: post.createdAt,
        annotations: annotations(post),
      })),
    });
    return { prompt, request };
  }

  /** One that can't be settled now must not hold up the others. */
  #settleApart(turn: EndedTurn): void {
    try {
      this.#settle(turn);
    } catch (error) {
      this.#options.log(`Could not settle the ${turn.targetBotSlug} turn.`, error);
    }
  }

  /** Ends a turn whose run ended without a reply: with what it wrote at last, or with the reason. */
  #settle(turn: EndedTurn): void {
    const { bus, controller, log } = this.#options;
    const { runStatus, targetBotSlug } = turn;
    const run = controller.runs.get(turn.runId!);
    const isCutShort = CUT_OFF_CAUSES.has(run.endCause);
    // Once: else a turn that brings the application down would do so at every start.
    if (isCutShort && turn.detail !== CUT_SHORT) return controller.forumMentions.repeat(turn.id, CUT_SHORT);
    try {
      const body = salvagedReplyBody(finalMessage(bus, run) ?? "");
      if (body) return this.#salvage(turn, body);
    } catch (error) {
      log(`Could not salvage the ${targetBotSlug} turn.`, error);
    }
    if (runStatus === "done") return this.#giveUp(turn, { status: "skipped", detail: SILENT });
    const detail = `Run ${runStatus}.`;
    // The person knows that they stopped it.
    if (runStatus === "cancelled") return controller.forumMentions.settle(turn.id, "failed", detail);
    this.#giveUp(turn, { status: "failed", detail, reason: isCutShort ? CUT_SHORT_TWICE : run.errorMessage });
  }

  #salvage({ id, runId, targetBotSlug: botSlug, topicId }: EndedTurn, body: string): void {
    const { controller } = this.#options;
    const { forum, forumMentions } = controller;
    const { postId, summons } = forum.reply({ topicId, body, author: { botSlug }, sourceRunId: runId });
    forumMentions.answered(id, postId, SALVAGED);
    controller.afterForumPost(topicId, summons);
  }

  /** Ends a turn without an answer, and tells the topic, where somebody waits for one. */
  #giveUp(
    { id, targetBotSlug, topicId }: ForumMention,
    { status, detail, reason }: { status: "skipped" | "failed"; detail: string; reason?: string | null },
  ): void {
    const { forumMentions } = this.#options.controller;
    const told = withoutSummons(cutText(reason || detail, 1_000));
    const body = `**${nameOfBot(targetBotSlug)} gave no answer.** ${told}\n\nMention the specialist again to ask once more.`;
    const isTold = this.#reply(topicId, body, () => forumMentions.settle(id, status, detail));
    if (!isTold) forumMentions.settle(id, status, detail);
  }

  /** Tells a topic why its chain of specialists stopped, once a day at most unless the person wrote meanwhile. */
  #postNotice(topicId: string, detail: string): void {
    const { forumMentions } = this.#options.controller;
    const since = Math.max(Date.now() - NOTICE_SPACING_MS, forumMentions.personPostedAt(topicId));
    if (forumMentions.noticePostedSince(topicId, CHAIN_NOTICE_HEADING, since)) return;
    this.#reply(topicId, `${CHAIN_NOTICE_HEADING}\n\n${detail}`);
  }

  /** Posts for the application itself. False when that failed. */
  #reply(topicId: string, body: string, inserted?: () => void): boolean {
    const { controller, log } = this.#options;
    try {
      const author = { botSlug: COORDINATOR_BOT };
      const { summons } = controller.forum.reply({ topicId, body, author }, inserted);
      controller.afterForumPost(topicId, summons);
      return true;
    } catch (error) {
      log("Could not post the chain notice.", error);
      return false;
    }
  }
}

function salvagedReplyBody(finalMessage: string): string | null {
  const message = finalMessage.trim();
  return message.length < MIN_SALVAGE_CHARS ? null : `${cutText(message, MOST_SALVAGED)}\n\n---\n\n${SALVAGED_NOTE}`;
}

function nameOfBot(slug: string): string {
  return systemBotName(slug) ?? slug;
}
