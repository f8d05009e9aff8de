/*
 * Builds the text that a specialist agent gets for its turn and keeps its length in bounds by
 * giving up posts. turnBriefing first renders everything; only when that is too long does it
 * measure the frame without posts, hand the remaining room to fitTranscript and render again.
 * Posts stay oldest first throughout, so dropping the oldest means taking from the front.
 */
import { promptText } from "#lib/prompt-text.ts";
import { quoted } from "#lib/quoted.ts";
import { cutText } from "#shared/cut-text.ts";
import { MENTION_MAX_DEPTH } from "./schema.ts";

const TURN_BRIEFING_MAX_CHARS = 190_000;
/** What a post takes beside its words. */
const POST_OVERHEAD = 160;
/**
 * Held back for the note that trimmed adds beyond its max.
 */
const TRIM_NOTE_ROOM = 240;
/** Less of a post than that tells nothing. */
const MIN_TRIMMED_POST = 2_000;

export type BriefedPost = {
  id: string;
  author: string;
  isBot: boolean;
  body: string;
  createdAt: string;
  /** What people pinned on the post's wireframes. */
  annotations?: string | undefined;
};

export type TurnBriefing = {
  handle: string;
  title: string;
  topicType: string;
  projectName: string;
  topicLink: string;
  summoner: string;
  request: string;
  /** How many hand-offs led to this turn. */
  depth: number;
  specialists: readonly { slug: string; name: string }[];
  /** Oldest first. */
  posts: readonly BriefedPost[];
};

/** The prompt of a specialist's turn. When it would get too long, the oldest posts are left out. */
export function turnBriefing(given: TurnBriefing): string {
  // Quoting comes before measuring, since it lengthens the text, and before cutting, so that the
  // note about a cut stands outside the agent's quoted words.
  const turn = { ...given, posts: given.posts.map(quotedIfByAgent) };
  const whole = renderTurnBriefing(turn);
  if (whole.length <= TURN_BRIEFING_MAX_CHARS) return whole;
  // The request is part of this frame, so it is never shortened: only posts give way.
  const room = TURN_BRIEFING_MAX_CHARS - renderTurnBriefing({ ...turn, posts: [] }).length;
  let posts = fitTranscript(turn.posts, room);
  let briefing = renderTurnBriefing({ ...turn, posts });
  // fitTranscript reckons with a flat overhead per post, so the real text is measured again. Each
  // round drops the oldest post, and the loop ends when none is left, even if the frame alone is
  // too long.
  while (briefing.length > TURN_BRIEFING_MAX_CHARS && posts.length > 0) {
    posts = posts.slice(1);
    briefing = renderTurnBriefing({ ...turn, posts });
  }
  return briefing;
}

function renderTurnBriefing({ depth, handle, posts, request, specialists, ...turn }: TurnBriefing): string {
  const others = specialists.filter(({ slug }) => slug !== handle).map(({ slug, name }) => `@${slug} (${name})`);
  return promptText("forum-agents/texts/turn-briefing.md", {
    name: titleCase(handle),
    handle,
    title: turn.title,
    type: turn.topicType,
    project: turn.projectName,
    link: turn.topicLink,
    summoner: turn.summoner,
    request: `${request.trim()}\n`,
    posts: posts.map(renderPost).join("\n"),
    handoffs: handOffs(Math.max(0, MENTION_MAX_DEPTH - depth)),
    specialists: others.join(", "),
  });
}

/** Quoted, what an agent wrote can't pass for another post, least of all for one by the person. */
function quotedIfByAgent(post: BriefedPost): BriefedPost {
  return post.isBot ? { ...post, body: quoted(post.body.trim()) } : post;
}

function renderPost({ annotations, author, body, createdAt, isBot }: BriefedPost): string {
  const pinned = annotations
    ? `\nComments people pinned on the wireframe(s) in this post, with replies:\n${annotations}\n`
    : "";
  return `### ${author}${isBot ? " (agent)" : ""} — ${createdAt}\n\n${body.trim()}\n${pinned}`;
}

function handOffs(left: number): string {
  if (left === 0)
    return "This chain has reached its hand-off limit, so **do not @ another agent** — anything you delegate now will be dropped. If you cannot finish, say so plainly, and what the person has to decide or to give.";
  return `Summon another specialist by writing @their-handle and asking for a specific contribution, for missing evidence or for a review. This chain has **${left} ${left === 1 ? "hand-off" : "hand-offs"} left** before it stops and waits for a human. A decision, a preference or an approval is up to the person, who has no handle: ask for it in your reply.`;
}

/** The newest posts that have room, oldest first. The oldest of them may be cut. */
function fitTranscript(posts: readonly BriefedPost[], budget: number): BriefedPost[] {
  const kept: BriefedPost[] = [];
  let left = budget;
  // Goes back from the newest; unshift restores the order. With a budget of 40,000 and posts of
  // size 18,170 by Ada, two fit and leave 3,660, so the third is cut to 3,660 - 160 - 3 - 240 =
  // 3,257 characters.
  for (const post of posts.toReversed()) {
    const { annotations = "", author, body } = post;
    const size = POST_OVERHEAD + author.length + body.length + annotations.length;
    if (size > left) {
      const room = left - POST_OVERHEAD - author.length - TRIM_NOTE_ROOM;
      // Stopping, instead of trying older and shorter posts, keeps the transcript free of gaps.
      if (room < MIN_TRIMMED_POST) break;
      // Annotations keep at most a third of the room, their note not counted, and the body gets
      // what they leave. An empty string stays empty, so renderPost writes no section for it.
      const pinned = annotations && trimmed(annotations, Math.floor(room / 3), post.id);
      kept.unshift({ ...post, annotations: pinned, body: trimmed(body, room - pinned.length, post.id) });
      break;
    }
    kept.unshift(post);
    left -= size;
  }
  return kept;
}

function trimmed(text: string, max: number, postId: string): string {
  if (text.length <= max) return text;
  const cut = cutText(text, Math.max(0, max));
  // Counts from what the cut really left, not from max.
  return `${cut}\n\n[${text.length - cut.length} characters of this post left out for length: forum_read_topic reads it in full with the postId ${postId}]`;
}

function titleCase(handle: string): string {
  return handle.slice(0, 1).toUpperCase() + handle.slice(1);
}
