/*
 * Checks which tools and environment variables localThreadMcpConfig gives the thread's server in
 * different kinds of run. Each case lays a few changes over one base run, environmentOf builds the
 * config and splits its list of tools, and the test looks for names that must be there and names
 * that must not. The lists are samples, so a tool or variable that no case names can come or go
 * unnoticed.
 */
import { expect, test } from "vitest";
import { localThreadMcpConfig, type ThreadMcpRun } from "./thread-mcp-config.ts";
import { THREAD_TOOLS } from "./tools/table.ts";

/**
 * Every tool of the table is served, so one that is absent from a result was held back because of
 * the run's other fields.
 */
const run: ThreadMcpRun = {
  runId: "r1",
  mode: "implementing",
  serverUrl: "file:///data/run/thread.sock",
  token: "twtm_x",
  scriptsDir: "/app",
  served: Object.keys(THREAD_TOOLS),
  sandbox: true,
  forum: "notes",
};

function environmentOf(change: Partial<ThreadMcpRun>) {
  // A case can also take something away: "forum: undefined" overrides the "notes" of the base run,
  // because a spread copies keys whose value is undefined.
  const { environment = {} } = localThreadMcpConfig({ ...run, ...change }).api.servers["thread"]!;
  const tools = environment["TARN_THREAD_TOOLS_ALLOW"]!.split(",");
  // A set drops repeats, so equal sizes mean that no tool is listed twice. This holds for every
  // case, as all go through here.
  expect(new Set(tools).size).toBe(tools.length);
  return { environment, tools };
}

test.each<[string, Partial<ThreadMcpRun>, { tools: string[]; without: string[]; set: string[]; unset: string[] }]>([
  [
    "a person's own run",
    {},
    {
      tools: ["save_thread_recap", "sandbox_rebuild", "thread_commit", "forum_create_topic"],
      without: ["forum_reply", "skill", "tarn_reply", "github_get_pr", "get_goal"],
      set: ["TARN_RECAP_ARMED", "TARN_FORUM_POSTER_ARMED", "TARN_FORUM_SCOPE"],
      unset: ["TARN_LOCAL_COORDINATOR", "TARN_SKILL_DISCOVERY_ARMED"],
    },
  ],
  [
    "a plan",
    { mode: "planning" },
    { tools: ["sandbox_inspect"], without: ["sandbox_control_app", "thread_commit"], set: [], unset: [] },
  ],
  [
    "work in a folder, toward a goal",
    { sandbox: false, goal: true },
    {
      tools: ["history_read", "report_goal_progress"],
      without: ["sandbox_inspect", "thread_commit"],
      set: [],
      unset: [],
    },
  ],
  [
    "a question about a passage",
    { aside: "contextual-ask", forum: undefined },
    {
      tools: ["send_to_main_thread"],
      without: ["save_thread_recap", "thread_wakeup", "forum_read_topic"],
      set: ["TARN_CONTEXTUAL_MESSAGE_ARMED"],
      unset: ["TARN_RECAP_ARMED", "TARN_TITLE_ARMED", "TARN_FORUM_SCOPE"],
    },
  ],
  [
    "a turn of the application's own agent",
    { coordinator: true, forum: undefined, skillTools: true, github: true },
    {
      tools: ["tarn_reply", "skill_read", "github_reply_review"],
      without: ["forum_read_topic", "thread_schedule", "thread_wakeup"],
      set: ["TARN_LOCAL_COORDINATOR", "TARN_SKILL_DISCOVERY_SCOPE"],
      unset: ["TARN_FORUM_AGENT_ARMED"],
    },
  ],
])("the thread's tools of %s", (_, change, expected) => {
  const { environment, tools } = environmentOf(change);
  expect(tools).toEqual(expect.arrayContaining(expected.tools));
  // Filtering the result, instead of asking whether each name is absent, makes a failure show just
  // the tools that should not be there.
  expect(tools.filter((tool) => expected.without.includes(tool))).toEqual([]);
  expect(Object.keys(environment)).toEqual(expect.arrayContaining(expected.set));
  expect(Object.keys(environment).filter((name) => expected.unset.includes(name))).toEqual([]);
  expect(environment["TARN_SERVER_URL"]).toBe("file:///data/run/thread.sock");
});
