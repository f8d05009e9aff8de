/*
 * Gets one answer from the Codex app server by talking RPC with a child process. runCodexTurn
 * prepares an isolated home, starts the process and judges the result, while converse opens the
 * connection, starts a thread and then a turn in it, and reads messages until one completes the
 * turn. Both share the translate state: converse fills it message by message, and runCodexTurn
 * takes the final text and the usage from it.
 */
import type { RunResult } from "#shared/events/run-result.ts";
import { type AgentProcess, startAgentProcess } from "../agent-process.ts";
import { buildCodexAppServerArgs } from "../codex/app-server-arguments.ts";
import { CodexAppServerRpc } from "../codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "../codex/environment.ts";
import { prepareIsolatedCodexHome } from "../codex/isolated-home.ts";
import { codexThreadStart } from "../codex/thread-start.ts";
import { translateCodexMessage } from "../codex/translate.ts";
import { type CodexTranslateState, createCodexTranslateState } from "../codex/translate-state.ts";
import { fieldsOf, textOf } from "../loose-json.ts";
import type { Watchdog } from "../watchdog.ts";
import { CliOneShotError, effortFor, haveTurn, type OneShotAnswer, type OneShotTurn } from "./one-shot-turn.ts";

/** Asks Codex for one answer. */
export function runCodexTurn(turn: OneShotTurn): Promise<OneShotAnswer> {
  return haveTurn(turn, "codex", async (folder, watchdog) => {
    const env = turn.env ?? process.env;
    const home = await prepareIsolatedCodexHome(folder, env);
    const agent = startAgentProcess({
      binary: turn.binary,
      args: buildCodexAppServerArgs(turn),
      cwd: folder,
      env: buildCodexEnvironment(turn.binary, env, home),
      signal: watchdog.signal,
      inBackground: turn.inBackground,
    });
    const state = createCodexTranslateState(turn.model);
    // Reads the usage when called, so an error carries what was counted up to that moment.
    const fail = (message: string) => new CliOneShotError(message, state.latestUsage);
    try {
      // Undefined means that the messages ran out before the turn was done.
      const end = await converse({ turn, folder, agent, state, watchdog });
      if (!end) throw fail(agent.stderrTail() || `Codex ${turn.label} exited before completing its turn`);
      // What it said before a failure is no answer.
      if (end.outcome !== "done") throw fail(end.error?.message ?? `Codex ${turn.label} was interrupted`);
      if (state.finalMessage.trim() === "") throw fail(`Codex ${turn.label} returned no final message`);
      return { text: state.finalMessage, usage: state.latestUsage };
    } catch (error) {
      // Stopping the process can surface as almost any error in converse, so the watchdog's reason
      // replaces it. Without a stop the error passes unchanged, and a plain one, such as that for
      // a missing thread id, carries no usage.
      const stopped = watchdog.reason();
      throw stopped ? fail(turn.stopMessage(stopped)) : error;
    } finally {
      // The conversation is over as soon as the turn is done, while the server may still be
      // running, so it has to be ended after success too.
      await agent.end();
    }
  });
}

type Conversation = {
  turn: OneShotTurn;
  folder: string;
  agent: AgentProcess;
  state: CodexTranslateState;
  watchdog: Watchdog;
};

/** Has the turn, and gives its result; nothing when the process ended before. */
async function converse({ turn, folder, agent, state, watchdog }: Conversation): Promise<RunResult | undefined> {
  const { model, label } = turn;
  const server = new CodexAppServerRpc(agent.child);
  await server.open();
  const { thread } = fieldsOf(
    await server.request("thread/start", {
      ...codexThreadStart({ model, cwd: folder, systemPrompt: turn.systemPrompt }),
      ephemeral: true,
      serviceName: "tarnwick_desktop",
      experimentalRawEvents: true,
    }),
  );
  // A reply of another shape becomes undefined here and leads to the error below, not to a failed
  // property access.
  const threadId = textOf(fieldsOf(thread)["id"]);
  if (!threadId) throw new Error(`Codex App Server did not return ${withArticle(label)} thread id`);
  const effort = effortFor("codex", turn);
  // The turn may only read: its sandbox has no write access and no network, and nothing is put up
  // for approval.
  await server.request("turn/start", {
    threadId,
    input: [{ type: "text", text: turn.input }],
    model,
    ...(effort && { effort }),
    approvalPolicy: "never",
    sandboxPolicy: { type: "readOnly", networkAccess: false },
  });
  for await (const message of server.messages()) {
    watchdog.bump();
    const { id, method } = message;
    // An id together with a method marks a request from the server, which waits for a reply; a
    // notification has no id. Refusing with JSON-RPC's "method not found" lets the turn go on
    // instead of hanging.
    if (id !== undefined && method) {
      server.respondError(id, -32_601, `${method} is not available to the Tarn ${label}`);
      continue;
    }
    // The first "done" ends the reading, and later messages stay unread.
    for (const event of translateCodexMessage(message, state)) if (event.kind === "done") return event.data.result;
  }
  return undefined;
}

/**
 * Goes by the first letter in either case: "edit" gives "an edit", "title" gives "a title".
 */
const withArticle = (label: string) => `${/^[aeiou]/i.test(label) ? "an" : "a"} ${label}`;
