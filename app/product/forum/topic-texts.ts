import type { LocalForumAuthor } from "#ipc/forum.ts";
import type { Tone } from "#kit/tones.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { ForumTopicState, ForumTopicType } from "#shared/forum/vocab.ts";
import type { ForumWorkStatus } from "#shared/forum/work-status.ts";

type StatusLook = {
  /** The filter of the topics that stand so. */
  filter: string;
  /** What is said of one topic. */
  label: string;
  tone: Tone;
};

/** How the work of a topic can stand, in the order of the filters. */
export const workStatuses: Record<ForumWorkStatus, StatusLook> = {
  needs_you: { filter: "Needs you", label: "Needs you", tone: "attention" },
  in_progress: { filter: "In progress", label: "In progress", tone: "active" },
  ready_for_review: { filter: "Ready to review", label: "Ready to review", tone: "review" },
  needs_attention: { filter: "Needs attention", label: "Needs attention", tone: "danger" },
  backlog: { filter: "Discussions", label: "Discussion", tone: "neutral" },
  closed: { filter: "Closed", label: "Closed", tone: "success" },
};

/** Where a topic's work stands, or what its state says where nobody keeps track of it. */
export const workStatusOf = (topic: {
  state: string;
  work?: { status: ForumWorkStatus } | undefined;
}): ForumWorkStatus => topic.work?.status ?? (topic.state === "closed" ? "closed" : "backlog");

export const topicTypes: Record<ForumTopicType, string> = {
  question: "Question",
  request: "Request",
  finding: "Finding",
  review_request: "Review request",
  proposal: "Proposal",
  decision: "Decision",
  incident: "Incident",
  status: "Status",
};

/** What the type of a topic is called; one of a later version goes by its own name. */
export const topicTypeLabel = (type: string): string => topicTypes[type as ForumTopicType] ?? type;

export const topicStates: Record<ForumTopicState, string> = {
  open: "Open",
  clarifying: "Being clarified",
  answered: "Answered",
  closed: "Closed",
};

/** The application's own agent, and what reports to it, go by the names that the window has for them. */
const OWN_AGENTS: Readonly<Record<string, string>> = { [COORDINATOR_BOT]: "Tarn", tarnwick: "Tarnwick" };

export const authorName = ({ userId, name, botSlug }: LocalForumAuthor): string =>
  userId ? "You" : (OWN_AGENTS[botSlug ?? ""] ?? name ?? botSlug ?? "Agent");

export const repliesText = (count: number): string =>
  count === 0 ? "No replies" : `${count} ${count === 1 ? "reply" : "replies"}`;
