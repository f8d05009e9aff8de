import { join } from "node:path";
import { RUN_AS_SCRIPT } from "#lib/agent-engines/environment.ts";
import type { McpServerEntry } from "#lib/agent-engines/run-payload.ts";
import type { RunMode } from "#shared/product/conversation.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import {
  ASIDE_WITHHELD_TOOLS,
  LOCAL_APP_TOOLS,
  LOCAL_CONTEXTUAL_ASK_TOOLS,
  LOCAL_FORUM_SPECIALIST_TOOLS,
  LOCAL_FORUM_TOOLS,
  LOCAL_GITHUB_TOOLS,
  LOCAL_GOAL_TOOLS,
  LOCAL_SKILL_TOOLS,
  LOCAL_TARN_TOOLS,
  LOCAL_THREAD_TOOLS,
  type ThreadToolName,
} from "./thread-tools.ts";
import { THREAD_TOOLS } from "./tools/table.ts";
import { mayChange } from "./tools/tool.ts";

/** The MCP servers of a run: how to start each, and how they are named to the agent. */
export type McpConfig = { api: { servers: Record<string, McpServerEntry>; names: string[] } };

/** A side run that answers a question about a passage. */
const CONTEXTUAL_ASK = "contextual-ask";

export type ThreadMcpRun = {
  runId: string;
  mode: RunMode;
  /** The application's socket, as the address of a file. */
  serverUrl: string;
  /** Allows the calls of this run and no other. */
  token: string;
  /** Holds the built server script. */
  scriptsDir: string;
  /** The tools that the application can answer. */
  served: readonly string[];
  /** The run works in a container. */
  sandbox?: boolean;
  skillTools?: boolean;
  /** The turn is one of the application's own agent. */
  coordinator?: boolean;
  forum?: "specialist" | "notes" | undefined;
  /** The bot of a side run. */
  aside?: string | undefined;
  github?: boolean;
  /** The thread has a standing goal. */
  goal?: boolean;
  kind?: RunKind;
};

/** The server that gives a run its thread's tools: only those that belong to its role. */
export function localThreadMcpConfig(run: ThreadMcpRun): McpConfig {
  const { aside, forum, skillTools, coordinator } = run;
  const switches: Record<string, unknown> = {
    TARN_FANOUT_ARMED: true,
    TARN_RECAP_ARMED: !aside,
    TARN_TITLE_ARMED: !aside,
    TARN_CONTEXTUAL_MESSAGE_ARMED: aside === CONTEXTUAL_ASK,
    TARN_FORUM_AGENT_ARMED: !aside && forum,
    TARN_FORUM_POSTER_ARMED: !aside && forum === "notes",
    TARN_TEAM_WORKSPACE: !aside && forum,
    TARN_IMAGES_INLINE: true,
    TARN_SKILL_DISCOVERY_ARMED: skillTools,
    TARN_LOCAL_COORDINATOR: coordinator,
    [RUN_AS_SCRIPT]: true,
  };
  const environment = {
    TARN_QUERY_ID: run.runId,
    TARN_SERVER_URL: run.serverUrl,
    TARN_THREAD_MCP_TOKEN: run.token,
    TARN_RUN_MODE: run.mode,
    ...Object.fromEntries(Object.entries(switches).flatMap(([name, on]) => (on ? [[name, "1"]] : []))),
    ...(!aside && forum && { TARN_FORUM_SCOPE: "device" }),
    TARN_ARTIFACT_SCOPE: "device",
    ...(skillTools && { TARN_SKILL_DISCOVERY_SCOPE: "device" }),
    TARN_THREAD_TOOLS_ALLOW: threadToolsOf(run).join(","),
  };
  const command = [process.execPath, join(run.scriptsDir, "thread-mcp.cjs")];
  return { api: { servers: { thread: { type: "local", command, environment } }, names: ["Thread"] } };
}

/** Joins the servers of two configurations. The later one wins a name that both have. */
export function mergeMcpConfigs(first: McpConfig | undefined, second: McpConfig | undefined): McpConfig | undefined {
  if (!first || !second) return first ?? second;
  return {
    api: {
      servers: { ...first.api.servers, ...second.api.servers },
      names: [...first.api.names, ...second.api.names],
    },
  };
}

/** The names of the thread's tools that belong to a run: those of its role that change no more than its mode lets it. */
export function threadToolsOf({
  mode,
  kind = "prompt",
  sandbox = true,
  aside,
  served,
  ...run
}: ThreadMcpRun): string[] {
  const isSpecialist = run.forum === "specialist";
  const forumTools = isSpecialist ? LOCAL_FORUM_SPECIALIST_TOOLS : LOCAL_FORUM_TOOLS;
  // The thread of a bot's turn is hidden: nobody would ever see or end what it does later.
  const isOfThread = !aside && !run.coordinator && !isSpecialist;
  const ofRole: ThreadToolName[] = [
    ...(run.coordinator ? LOCAL_TARN_TOOLS : []),
    ...LOCAL_THREAD_TOOLS.filter((tool) => isOfThread || !ASIDE_WITHHELD_TOOLS.includes(tool)),
    ...(run.goal ? LOCAL_GOAL_TOOLS : []),
    ...(aside === CONTEXTUAL_ASK ? LOCAL_CONTEXTUAL_ASK_TOOLS : []),
    ...(sandbox ? LOCAL_APP_TOOLS : []),
    ...(run.skillTools ? LOCAL_SKILL_TOOLS : []),
    ...(run.forum && !aside ? forumTools : []),
    ...(run.github ? LOCAL_GITHUB_TOOLS : []),
  ];
  return ofRole.filter((tool) => served.includes(tool) && mayChange({ kind, mode }, THREAD_TOOLS[tool].changes));
}
