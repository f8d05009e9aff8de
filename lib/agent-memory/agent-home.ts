import { COORDINATOR_BOT, type CoordinationAgent, isCoordinationAgent } from "#lib/bots/coordination-agents.ts";
import { isWikiSubtree } from "#lib/wiki/paths.ts";
import { FORUM_AGENT_SLUGS } from "#shared/forum-agents/roster.ts";

export const AGENT_README_MAX_CHARS = 6_000;
const AGENTS: readonly CoordinationAgent[] = [...FORUM_AGENT_SLUGS, COORDINATOR_BOT];

/** Paths of the wiki that all projects share. */
export type AgentHome = {
  root: string;
  /** What the agent is told at the start of each of its turns. */
  readme: string;
  /** The pages below it hold what the agent has learned. */
  memory: string;
};

/** Where an agent keeps what it is to remember. */
export function agentHome(slug: CoordinationAgent): AgentHome {
  const root = `agents/${slug}`;
  return { root, readme: `${root}/readme`, memory: `${root}/memory` };
}

/**
 * Why an agent can't change a page of the shared wiki, or with `all` that page and those below it. What another agent keeps
 * there stands in its instructions, whatever it works on: nobody but the person may give it orders for all projects.
 */
export function foreignHomeError(path: string, own: string | null, { all = false } = {}): string | null {
  const owner = AGENTS.find((slug) => {
    const { root } = agentHome(slug);
    return slug !== own && (isWikiSubtree(path, root) || (all && isWikiSubtree(root, path)));
  });
  return owner ? `Only ${owner} itself and the person change the pages below ${agentHome(owner).root}.` : null;
}

/** Why a page of the shared wiki can't be written so: only READMEs have such a limit. */
export function agentReadmeBudgetError(path: string, markdown: string): string | null {
  const slug = path.split("/")[1];
  if (!isCoordinationAgent(slug)) return null;
  const { memory, readme } = agentHome(slug);
  if (path !== readme || markdown.length <= AGENT_README_MAX_CHARS) return null;
  return `Agent README pages are capped at ${AGENT_README_MAX_CHARS} characters; this write is ${markdown.length}. Keep your orientation and links here and move detailed knowledge under ${memory}/.`;
}
