/** The specialists that a forum post can summon. Their handles are their slugs. */
export const FORUM_AGENT_SLUGS = ["researcher", "designer", "reviewer", "writer"] as const;
export type ForumAgentSlug = (typeof FORUM_AGENT_SLUGS)[number];

export function isForumAgentSlug(slug: string | null | undefined): slug is ForumAgentSlug {
  return FORUM_AGENT_SLUGS.some((known) => known === slug);
}
