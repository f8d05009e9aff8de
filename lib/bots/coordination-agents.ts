import { type ForumAgentSlug, isForumAgentSlug } from "#shared/forum-agents/roster.ts";

/** The bot of a turn in which the application's own agent leads. */
export const COORDINATOR_BOT = "project_lead";

/** Works where nobody can answer it, and keeps a memory of its own. */
export type CoordinationAgent = ForumAgentSlug | typeof COORDINATOR_BOT;

export function isCoordinationAgent(slug: string | null | undefined): slug is CoordinationAgent {
  return slug === COORDINATOR_BOT || isForumAgentSlug(slug);
}
