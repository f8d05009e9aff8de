/*
 * Runs a real agent program against a scripted model server, and turns the events of a run into
 * lines that a test can compare. The server comes first, since both the agents and the engine are
 * set up with it; the `start` that is handed back fills in what each run needs, and a test
 * overrides only what it cares about.
 */
import { globSync } from "node:fs";
import { project } from "#shared/events/reducer.ts";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import { type EngineRunStart, engineRuns } from "./engine-runs.ts";
import { modelServer } from "./model-server.ts";
import { realAgents } from "./real-agents.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/** Models that the real agents know, and the names under which each agent has our tools. */
export const AGENTS = {
  codex: {
    model: "gpt-5.5",
    write: "workspace_write",
    ask: "request_user_input",
    shell: "workspace_shell",
    task: "task",
    read: "workspace_read",
    stopped: /The person sent a message/,
  },
  "claude-code": {
    model: "sonnet",
    write: "Write",
    ask: "AskUser",
    shell: "Bash",
    task: "Task",
    read: "Read",
    stopped: /interrupted/,
  },
} as const;
export type RealAgent = keyof typeof AGENTS;

/** The real engine with the real agent, whose model answers from the script. */
export async function agentRuns(
  agent: RealAgent,
  script: Parameters<typeof modelServer>[0],
  variables: Record<string, string> = {},
) {
  const server = await modelServer(script);
  const { codex, claude, home } = await realAgents(server.url, { variables });
  const sessions = await temporaryFolder();
  const { start, folder } = await engineRuns(server);
  const { model } = AGENTS[agent];
  // The fixed entries come after the given variables, so a test can't replace HOME or the session
  // folders this way. Both agents get the same empty folder for sessions.
  const environment = {
    ...variables,
    HOME: home,
    TARN_CODEX_BIN: codex,
    TARN_CLAUDE_CODE_BIN: claude,
    TARN_CODEX_SESSIONS_DIR: sessions,
    TARN_CLAUDE_SESSIONS_DIR: sessions,
  };
  return {
    server,
    folder,
    /** What is left of sessions that ended. */
    leftSessions: () => globSync([`${sessions}/*`, `${home}/.claude/projects/*/*`]),
    // Given payload and input fields win over the defaults one by one, but an `environment` in
    // `more` replaces the whole one. Another model in `input` doesn't change the `engineId`.
    start: ({ input, payload, ...more }: EngineRunStart = {}) =>
      start({
        environment,
        payload: {
          engineId: `${agent}:${model}`,
          modelRow: null,
          claudePermissionPolicy: "allowlist",
          askUser: true,
          ...payload,
        },
        input: { model, ...input },
        ...more,
      }),
  };
}

/** What a window shows of the run in the end. */
export function transcriptOf(events: TarnEvent[]) {
  // Throws at the first event that doesn't fit the schema, before anything is put together.
  for (const event of events) tarnEventSchema.parse(event);
  const state = project(events);
  const parts = new Map(state.parts.map((part) => [part.id, part]));
  const shown = state.timeline.map(({ kind, id }) => {
    if (kind === "tool") {
      const { call, result } = state.tools.get(id)!;
      // A tool that has no result yet reads as "undefined" after its name, as in "Bash:
      // undefined".
      return `${call.originalName ?? call.name}: ${result?.ok ? JSON.stringify(result.result) : result?.error}`;
    }
    // The id of such an entry is its index in the list, kept as text.
    if (kind === "injected-prompt") return `person: ${state.injectedPrompts[Number(id)]!.text}`;
    const part = parts.get(id);
    // A part without text is shown by its kind.
    return part && "text" in part ? part.text : kind;
  });
  return { state, shown };
}
