import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { Environment } from "../../account-environment.ts";
import { type AgentProcess, startAgentProcess } from "../../agent-process.ts";
import type { TaskRoleModels } from "../../agent-tools.ts";
import { buildCodexAppServerArgs } from "../../codex/app-server-arguments.ts";
import { AppServerError, type AppServerMessage, CodexAppServerRpc } from "../../codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "../../codex/environment.ts";
import { prepareIsolatedCodexHome } from "../../codex/isolated-home.ts";
import { codexThreadStart } from "../../codex/thread-start.ts";
import { deliveredToCodex, translateCodexMessage } from "../../codex/translate.ts";
import { createCodexTranslateState } from "../../codex/translate-state.ts";
import { fieldsOf, textOf } from "../../loose-json.ts";
import { effortFor } from "../../one-shot/one-shot-turn.ts";
import { AgentTurn } from "../agents/agent-turn.ts";
import { answerText, openingText } from "../agents/opening.ts";
import { inputSchemaOf } from "../call-tool.ts";
import type { Turn, TurnEnd } from "../driver.ts";
import type { ToolContent } from "../tool.ts";

const METHOD_NOT_FOUND = -32_601;
const INVALID_REQUEST = -32_600;

const sessionSchema = z.object({ threadId: z.string() });

export type CodexTurnOptions = {
  turn: Turn;
  signal: AbortSignal;
  binary: string;
  environment: Environment;
  /** Keeps Codex's own files, and with them the thread. */
  folder: string;
  taskModels: TaskRoleModels;
};

/** Has Codex lead a turn. */
export async function leadCodexTurn(options: CodexTurnOptions): Promise<TurnEnd> {
  const home = await prepareIsolatedCodexHome(options.folder, options.environment);
  await using turn = new CodexTurn(options, home);
  return await turn.lead();
}

class CodexTurn implements AsyncDisposable {
  readonly #options: CodexTurnOptions;
  readonly #shared: AgentTurn;
  readonly #agent: AgentProcess;
  readonly #server: CodexAppServerRpc;
  #threadId = "";

  constructor(options: CodexTurnOptions, home: string) {
    const { turn, signal, binary, environment, folder } = options;
    this.#options = options;
    this.#shared = new AgentTurn({ turn, signal, agent: "Codex", send: (prompt, id) => this.#send(prompt, id) });
    this.#agent = startAgentProcess({
      binary,
      args: buildCodexAppServerArgs(),
      cwd: folder,
      env: buildCodexEnvironment(binary, environment, home),
      signal: this.#shared.signal,
    });
    this.#server = new CodexAppServerRpc(this.#agent.child);
  }

  async lead(): Promise<TurnEnd> {
    const { turn, taskModels } = this.#options;
    const state = createCodexTranslateState(turn.model, Date.now(), taskModels);
    await this.#server.open();
    const isResumed = await this.#openThread();
    const text = isResumed && turn.resume ? answerText(turn.resume) : openingText(turn);
    await this.#send({ text, images: isResumed ? [] : turn.prompt.images });
    for await (const message of this.#server.messages()) {
      this.#shared.heard();
      if (message.id !== undefined) {
        void this.#answer(message);
        continue;
      }
      const delivered = deliveredToCodex(message);
      if (delivered) this.#shared.delivered(delivered);
      for (const event of translateCodexMessage(message, state)) {
        if (event.kind !== "done") this.#shared.emit(event);
        else if (await this.#shared.goesOn(event.data.result)) state.terminal = false;
        else return this.#shared.end(event.data.result);
      }
    }
    throw this.#shared.endedEarly(this.#agent.stderrTail());
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#shared[Symbol.dispose]();
    await this.#agent.end();
  }

  /** Takes up the thread of a run that had paused, or begins one. Tells whether it was there. */
  async #openThread(): Promise<boolean> {
    const { turn, folder } = this.#options;
    const sessionFile = join(folder, "session.json");
    const start = codexThreadStart({
      model: turn.model,
      cwd: folder,
      systemPrompt: turn.systemPrompt,
      tools: turn.tools.map((tool) => {
        return { name: tool.wireName, description: tool.description, inputSchema: inputSchemaOf(tool) };
      }),
      mcpServers: Object.fromEntries(
        Object.entries(turn.mcpServers).map(
          ([
            name,
            {
              command: [command, ...args],
              environment: env = {},
            },
          ]) => {
            return [name, { command: command!, args, env }];
          },
        ),
      ),
    });
    const known = turn.resume ? await readSession(sessionFile) : null;
    if (known && (await this.#resumeThread(known, start))) return true;
    const { thread } = fieldsOf(await this.#server.request("thread/start", start));
    this.#threadId = z.string().parse(fieldsOf(thread)["id"]);
    await writeFile(sessionFile, JSON.stringify({ threadId: this.#threadId }), { mode: 0o600 });
    return false;
  }

  async #resumeThread(threadId: string, start: object): Promise<boolean> {
    try {
      await this.#server.request("thread/resume", { ...start, threadId, excludeTurns: true });
      this.#threadId = threadId;
      return true;
    } catch (error) {
      if (!(error instanceof AppServerError && error.code === INVALID_REQUEST)) throw error;
      this.#options.turn.log("Codex does not know this run's thread any more, so it begins again.", error);
      return false;
    }
  }

  /** Hands Codex a prompt. One that works gets it with its next request, and one that has finished begins again. */
  async #send({ text, images }: Turn["prompt"], id?: string): Promise<void> {
    const effort = effortFor("codex", this.#options.turn);
    const pictures = images.map(({ mediaType, base64 }) => {
      return { type: "image", url: `data:${mediaType};base64,${base64}` };
    });
    await this.#server.request("turn/start", {
      threadId: this.#threadId,
      clientUserMessageId: id,
      input: [{ type: "text", text }, ...pictures],
      environments: [],
      ...(effort && { effort }),
    });
  }

  async #answer({ id, method, params }: AppServerMessage): Promise<void> {
    const { callId, tool: wireName, arguments: args } = fieldsOf(params);
    const name = textOf(wireName) ?? "";
    if (method !== "item/tool/call" || typeof callId !== "string")
      return this.#server.respondError(id, METHOD_NOT_FOUND, `${method} is not available in Tarnwick.`);
    const tool = this.#options.turn.tools.find((offered) => offered.wireName === name);
    const { ok: success, content } = await this.#shared.call({ id: callId, tool, name, args });
    this.#server.respond(id, { contentItems: content.map(toContentItem), success });
  }
}

async function readSession(file: string): Promise<string | null> {
  try {
    return sessionSchema.parse(JSON.parse(await readFile(file, "utf8"))).threadId;
  } catch {
    return null; // It begins again, and is told what was said.
  }
}

function toContentItem(part: ToolContent): object {
  if (part.type === "text") return { type: "inputText", text: part.text };
  return { type: "inputImage", imageUrl: `data:${part.mediaType};base64,${part.base64}` };
}
