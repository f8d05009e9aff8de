/** A turn of a specialist is pending, then running; the others are final. */
const MENTION_STATUSES = ["pending", "running", "answered", "skipped", "failed"] as const;
export type MentionStatus = (typeof MENTION_STATUSES)[number];

/** Named in the post, or an answer that returns to the specialist that had asked. */
export type MentionTriggerKind = "mention" | "reply";

/** How many hand-offs deep a chain of specialists goes without the person. */
export const MENTION_MAX_DEPTH = limitFrom("TARN_FORUM_AGENT_MAX_DEPTH", 3);
/** How many posts in a row the bots write before they wait for the person. */
export const MENTION_MAX_CONSECUTIVE_BOT_POSTS = limitFrom("TARN_FORUM_AGENT_MAX_CONSECUTIVE", 6);
/** How many summonses a topic has in 24 hours. */
export const MENTION_TOPIC_DAILY_TURN_CAP = limitFrom("TARN_FORUM_AGENT_TOPIC_DAILY_CAP", 20);
/** How many handles of one post count. */
export const MENTION_MAX_PER_POST = 4;
/** Begins the post that tells a topic why its chain of specialists stopped. */
export const CHAIN_NOTICE_HEADING = "**Holding here.**";
/** How long the start of a claimed turn may take. */
export const CLAIM_LEASE_MS = 10 * 60_000;

export function forumAgentsDisabled(): boolean {
  return process.env["TARN_FORUM_AGENTS"] === "0";
}

/** A text that is no number must not switch a limit off. */
function limitFrom(variable: string, usual: number): number {
  const text = process.env[variable]?.trim();
  const limit = Number(text);
  return text && Number.isFinite(limit) ? limit : usual;
}
