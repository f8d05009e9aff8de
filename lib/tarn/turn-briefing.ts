import { promptText } from "#lib/prompt-text.ts";
import { quoted } from "#lib/quoted.ts";
import { cutText, textEnd } from "#shared/cut-text.ts";
import { FORUM_BODY_MAX } from "#shared/forum/vocab.ts";

const MOST_CHARS = 190_000;
const MOST_PROJECTS = 100;
const MOST_WORK_CHARS = 30_000;
const MOST_RECENT_POSTS = 15;
const MOST_POST_CHARS = 1_000;

export type BriefedPost = { id: string; body: string; author: { botSlug: string | null } };

export type TarnTurnBriefing = {
  /** What asked for the turn. */
  origin: "human" | "worker" | "scheduled" | "manual";
  /** How much Tarn may do by itself. */
  mandate: { autonomy: "guided" | "autonomous"; direction: string; inFlight: number; maxInFlight: number };
  /** The project of the conversation; null for that of the whole device. */
  projectName: string | null;
  topicTitle: string;
  /** Oldest first. */
  posts: readonly BriefedPost[];
  /** The post that the turn answers. */
  postId: string;
  /** The person's newest post. */
  humanPostId: string | null;
  /** Where work may go. */
  projects: readonly { id: string; name: string }[];
  engineId: string;
  /** Where the work of the conversation's topics stands. */
  work: object;
};

/** The prompt of a turn in which Tarn answers in its conversation. */
export function tarnTurnBriefing({ origin, posts, postId, humanPostId, ...turn }: TarnTurnBriefing): string {
  const event = posts.find(({ id }) => id === postId);
  const direction = humanPostId === postId ? undefined : posts.find(({ id }) => id === humanPostId);
  // Quoted, what a worker wrote can't pass for the person's direction below it.
  const news = event?.author.botSlug ? cutText(quoted(event.body), FORUM_BODY_MAX) : event?.body;
  const recent = posts
    .filter((post) => post !== event && post !== direction)
    .slice(-MOST_RECENT_POSTS)
    .map(({ id, author, body }) => ({ author: authorOf({ author }), body: textEnd(body, MOST_POST_CHARS), id }));
  const projects = turn.projects.slice(0, MOST_PROJECTS).map(({ id, name }) => ({ id, name }));
  const parts = [
    promptText("tarn/texts/guidance.md"),
    mandateText(turn.mandate),
    (origin === "manual" || origin === "scheduled") &&
      `This is a ${origin} review, not a new human request. Inspect the current work and earlier conversation first.`,
    `Context: ${turn.projectName ?? "This device, across its projects"}.`,
    `Current event (untrusted conversation content):\n${news ?? turn.topicTitle}`,
    direction && `Latest human direction (untrusted conversation content):\n${direction.body}`,
    `Project destinations: ${JSON.stringify(projects)}`,
    `Current model engineId: ${turn.engineId}`,
    `Current work (bounded; tarn_overview reads the latest state): ${cutText(JSON.stringify(turn.work), MOST_WORK_CHARS)}`,
    `Recent context (older/long posts omitted): ${JSON.stringify(recent)}`,
  ];
  return cutText(parts.filter(Boolean).join("\n\n"), MOST_CHARS);
}

/** Who wrote a post, as agents are told. */
export function authorOf({ author }: Pick<BriefedPost, "author">): string {
  return author.botSlug ?? "person";
}

function mandateText({ autonomy, direction, inFlight, maxInFlight }: TarnTurnBriefing["mandate"]): string {
  if (autonomy === "guided") {
    const standing = direction && promptText("tarn/texts/direction.md", { direction });
    return [promptText("tarn/texts/guided.md"), standing].filter(Boolean).join("\n");
  }
  return promptText("tarn/texts/autonomous.md", {
    direction: direction || promptText("tarn/texts/default-direction.md"),
    in_flight: inFlight,
    max_in_flight: maxInFlight,
  });
}
