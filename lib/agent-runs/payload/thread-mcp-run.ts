/*
 * Turns a run's preparation input into the settings for its thread tools, or null when the input
 * has no `threadMcp`. The bot slug decides the role: the coordinator gets no `forum` value, a
 * forum agent gets "specialist", and the rest, a run without a slug included, get "notes". The
 * slug is passed on as `aside` only when it is neither of the first two.
 */
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { ThreadMcpRun } from "#lib/mcp/thread-mcp-config.ts";
import { LOCAL_DELIVERY_TOOLS } from "#lib/mcp/thread-tools.ts";
import type { EngineFamily } from "#shared/engines/engine-id.ts";
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { PreparationInput } from "./preparation.ts";

const isDelivery = (tool: string) => LOCAL_DELIVERY_TOOLS.some((name) => name === tool);

/** Whether the run answers something beside its thread's own work. */
export function isBesideWork({ botSlug }: Pick<PreparationInput, "botSlug">): boolean {
  return botSlug !== undefined && botSlug !== COORDINATOR_BOT && !isForumAgentSlug(botSlug);
}

/** What decides on the thread's tools of a run; null for one that has none. */
export function threadMcpRun(input: PreparationInput, family: EngineFamily, mode: RunMode): ThreadMcpRun | null {
  const { threadMcp, botSlug, skills = [] } = input;
  if (!threadMcp) return null;
  const coordinator = botSlug === COORDINATOR_BOT;
  const specialist = isForumAgentSlug(botSlug);
  // Only an explicit `false` in `hasRepository` filters the delivery tools out of `served`;
  // undefined keeps the whole list. An empty `kind` leaves its key out altogether.
  return {
    runId: input.runId,
    mode,
    serverUrl: threadMcp.serverUrl,
    token: threadMcp.token,
    scriptsDir: threadMcp.scriptsDir,
    served: input.hasRepository === false ? threadMcp.tools.filter((tool) => !isDelivery(tool)) : threadMcp.tools,
    sandbox: input.target.place === "sandbox",
    skillTools: family !== "api" && skills.length > 0,
    github: threadMcp.github ?? false,
    goal: threadMcp.goal !== undefined,
    ...(threadMcp.kind && { kind: threadMcp.kind }),
    coordinator,
    forum: coordinator ? undefined : specialist ? "specialist" : "notes",
    aside: isBesideWork(input) ? botSlug : undefined,
  };
}
