import { parseMentionHandles } from "#shared/comments/mentions.ts";
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import type { ForumAuthor } from "../forum/author.ts";
import { botSlugOf } from "../forum/author.ts";
import type { MentionTriggerKind } from "./schema.ts";
import {
  MENTION_MAX_CONSECUTIVE_BOT_POSTS,
  MENTION_MAX_DEPTH,
  MENTION_MAX_PER_POST,
  MENTION_TOPIC_DAILY_TURN_CAP,
} from "./schema.ts";

export type SummonedHandle = { handle: string; triggerKind: MentionTriggerKind };

/** Whom a post summons: the first handles that it names, whatever they are, and those whom its answer returns to. */
export function mentionHandlesForPost(body: string, returnHandles: readonly string[]): SummonedHandle[] {
  const named = parseMentionHandles(body);
  const summoned = new Set([...named.slice(0, MENTION_MAX_PER_POST), ...returnHandles]);
  return Array.from(summoned, (handle) => ({
    handle,
    triggerKind: named.includes(handle) ? "mention" : "reply",
  }));
}

/** The specialist that gets the answer of a turn: the one that had asked. An answer that returned goes no further. */
export function answerReturnsTo(turn: {
  triggerKind: MentionTriggerKind;
  mentionedByBotSlug: string | null;
}): string | null {
  const asker = turn.mentionedByBotSlug;
  return turn.triggerKind === "mention" && isForumAgentSlug(asker) ? asker : null;
}

/** How many hand-offs lie between the person and whoever a post summons. `parentDepth` is that of the turn it answers. */
export function mentionDepthFrom({ author, parentDepth }: { author: ForumAuthor; parentDepth: number | null }): number {
  return botSlugOf(author) === null ? 0 : (parentDepth ?? 0) + 1;
}

export type MentionRefusal =
  "disabled_by_env" | "self_mention" | "max_depth" | "max_consecutive" | "topic_daily_cap" | "thread_daily_cap";

/** What is held until the person writes in the topic again. */
export const HELD_FOR_PERSON: readonly MentionRefusal[] = ["max_depth", "max_consecutive"];

export type MentionDecision =
  | { dispatch: true; depth: number }
  | {
      dispatch: false;
      depth: number;
      reason: MentionRefusal;
      /** What the topic is told, when the chain ends for a reason that it can't see. */
      notice: string | null;
    };

export type MentionQuestion = {
  targetSlug: string;
  author: ForumAuthor;
  depth: number;
  disabled: boolean;
  /** Counted only when nothing before has decided. */
  consecutiveBotPosts(): number;
  turnsToday(): number;
  /** Those of all topics that were opened from the same thread as this one. */
  threadTurnsToday(): number;
};

/** Decides on one summons. Bots can summon each other, and without an end to it they would go on for ever. */
export function decideBotMentionFrom(question: MentionQuestion): MentionDecision {
  const { targetSlug, author, depth, disabled, consecutiveBotPosts, turnsToday, threadTurnsToday } = question;
  const refuse = (reason: MentionRefusal, notice: string | null = null): MentionDecision => ({
    dispatch: false,
    depth,
    reason,
    notice,
  });
  if (disabled) return refuse("disabled_by_env");
  if (botSlugOf(author) === targetSlug) return refuse("self_mention");
  if (depth > MENTION_MAX_DEPTH)
    return refuse(
      "max_depth",
      `This hand-off is ${depth} agents deep, which is as far as I take a chain without a person in it. Someone reply here and I'll pick it back up.`,
    );
  const botPosts = consecutiveBotPosts();
  if (botPosts >= MENTION_MAX_CONSECUTIVE_BOT_POSTS)
    return refuse(
      "max_consecutive",
      `That's ${botPosts} agent replies here with no human in between — I'm holding the rest until someone weighs in.`,
    );
  if (turnsToday() >= MENTION_TOPIC_DAILY_TURN_CAP)
    return refuse(
      "topic_daily_cap",
      `This topic has used its ${MENTION_TOPIC_DAILY_TURN_CAP} agent replies for today. It resets as the 24-hour window rolls off.`,
    );
  // Else a run could open one topic after the other, and have specialists answer in each.
  if (botSlugOf(author) !== null && threadTurnsToday() >= MENTION_TOPIC_DAILY_TURN_CAP)
    return refuse(
      "thread_daily_cap",
      `The topics of the thread that this one comes from have used their ${MENTION_TOPIC_DAILY_TURN_CAP} agent replies for today. Mention a specialist here yourself to have it answer.`,
    );
  return { dispatch: true, depth };
}
