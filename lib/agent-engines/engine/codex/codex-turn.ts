/*
 * Leads one turn over the JSON-RPC connection of a running Codex. `lead` waits until the
 * connection is open, takes up or begins a thread, sends the opening prompt and then reads
 * messages until the turn ends. Requests from Codex are answered beside that loop, while the other
 * messages are translated into events for the shared `AgentTurn`. The thread's id and usage are
 * kept in a session file for a later process. `windUp` runs alongside `lead` and relies on it to
 * read the message that tells of the interrupted turn.
 */
import { renameSync, writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { inTime } from "#shared/waiting.ts";
import type { TaskRoleModels } from "../../agent-tools.ts";
import { AppServerError, type AppServerMessage, type CodexAppServerRpc } from "../../codex/app-server-rpc.ts";
import { type CodexMcpServer, codexThreadStart } from "../../codex/thread-start.ts";
import { deliveredToCodex, translateCodexMessage } from "../../codex/translate.ts";
import { createCodexTranslateState, NO_USAGE } from "../../codex/translate-state.ts";
import { fieldsOf, textOf } from "../../loose-json.ts";
import { effortFor } from "../../one-shot/one-shot-turn.ts";
import { AgentTurn } from "../agents/agent-turn.ts";
import { answerText, openingOf } from "../agents/opening.ts";
import type { ToolServer } from "../agents/tool-server.ts";
import type { Turn, TurnEnd } from "../driver.ts";
import { inputSchemaOf } from "../input-schema.ts";
import { protocolsOf } from "../mcp-servers.ts";
import { today } from "../today.ts";
import type { ToolContent } from "../tool.ts";
import type { CodexProgram } from "./codex-program.ts";

const METHOD_NOT_FOUND = -32_601;
/**
 * The one refusal of `thread/resume` that leads to a new thread. With other errors the turn fails.
 */
const INVALID_REQUEST = -32_600;

/** Codex tells of a step's usage only when its tools are done, and of an interrupted one at once. */
const TELL_MS = 500;

/**
 * A negative or fractional number makes the whole session unreadable, and the run then begins a
 * new thread.
 */
const count = z.int().min(0);
const sessionSchema = z.object({
  threadId: z.string(),
  /** What the thread used, as far as that is on record. */
  used: z.object({ inputTokens: count, outputTokens: count, cacheRead: count, cacheCreate: count }).optional(),
});
type Session = z.infer<typeof sessionSchema>;

export type CodexTurnOptions = {
  program: CodexProgram;
  turn: Turn;
  signal: AbortSignal;
  taskModels: TaskRoleModels;
};

/** A turn that Codex leads. */
export class CodexTurn implements Disposable {
  readonly #options: CodexTurnOptions;
  readonly #shared: AgentTurn;
  readonly #server: CodexAppServerRpc;
  /**
   * Resolved by `lead` at the "done" event of an interrupted turn, or by `windUp` itself when the
   * interrupt fails.
   */
  readonly #told = Promise.withResolvers<void>();
  /**
   * Empty until `#openThread` has run, so prompts and the session file have to wait for that.
   */
  #threadId = "";
  #turnId: string | undefined;
  /**
   * Not set back: once a run is being wound up, its "done" events no longer end or continue the
   * turn.
   */
  #isStopping = false;

  constructor(options: CodexTurnOptions) {
    const { program, turn, signal } = options;
    this.#options = options;
    this.#server = program.server;
    this.#shared = new AgentTurn({
      turn,
      signal,
      agent: "Codex",
      send: (prompt, id) => this.#send(prompt, id),
      end: () => program.end(),
    });
    program.tools.offer(protocolsOf(turn));
  }

  async lead(): Promise<TurnEnd> {
    const { program, turn, taskModels } = this.#options;
    const state = createCodexTranslateState(turn.model, Date.now(), taskModels);
    const start = this.#threadStart();
    await program.opened;
    const session = await this.#openThread(start);
    const isResumed = session !== null;
    // There are three cases: a new thread starts from no usage, a resumed one from what its file
    // says, and a resumed one without a record from null, which means unknown rather than zero.
    state.usageBefore = session ? (session.used ?? null) : NO_USAGE;
    // Written before the first prompt, so that a run which pauses before any usage is told can
    // still find its thread.
    this.#keepSession(state.usageBefore ?? undefined);
    // A resumed thread already holds the history and the pictures, so it gets the answer alone.
    const text = isResumed && turn.resume ? answerText(turn.resume) : codexOpening(turn);
    await this.#send({ text, images: isResumed ? [] : turn.prompt.images });
    for await (const message of this.#server.messages()) {
      this.#shared.heard();
      if (message.id !== undefined) {
        // Not awaited, so the loop goes on reading while a tool works. Otherwise one long call
        // would hold up the events and all further calls.
        void this.#answer(message);
        continue;
      }
      const delivered = deliveredToCodex(message);
      if (delivered) this.#shared.delivered(delivered);
      // Each start replaces the id, so an interrupt names the turn that began last.
      if (message.method === "turn/started") this.#turnId = textOf(fieldsOf(fieldsOf(message.params)["turn"])["id"]);
      for (const event of translateCodexMessage(message, state)) {
        // The total is on disk before the event goes out, so whoever hears of the usage can rely
        // on the file.
        if (event.kind === "usage") this.#keepSession(state.totalUsage);
        // While the run is being stopped, a "done" event just releases `windUp`. Otherwise the
        // shared turn decides whether to go on, with `goesOnLater` for an unreachable model and
        // `goesOn` for the rest.
        if (event.kind !== "done") this.#shared.emit(event);
        else if (this.#isStopping) this.#told.resolve();
        else if (
          state.isUnreachable ? await this.#shared.goesOnLater() : await this.#shared.goesOn(event.data.result)
        ) {
          // The same state translates what follows, so the end it has noted is taken back.
          state.terminal = false;
        } else return this.#shared.end(event.data.result);
      }
    }
    throw this.#shared.endedEarly(program.stderrTail());
  }

  /** Has Codex tell what it used until now. Its run is about to be stopped, and nothing more comes of the turn. */
  async windUp(): Promise<void> {
    // Before Codex has named a turn there is nothing to interrupt.
    if (!this.#turnId) return;
    this.#isStopping = true;
    const { threadId, turnId } = { threadId: this.#threadId, turnId: this.#turnId };
    // An accepted request does not end the wait, since the usage comes with later messages. A
    // failed one does, as nothing would follow it.
    this.#server.request("turn/interrupt", { threadId, turnId }).catch(() => this.#told.resolve());
    await inTime(this.#told.promise, TELL_MS, () => {});
  }

  [Symbol.dispose](): void {
    this.#shared[Symbol.dispose]();
  }

  #threadStart(): object {
    const { turn, program } = this.#options;
    const { folder, tools } = program;
    return codexThreadStart({
      model: turn.model,
      cwd: folder,
      systemPrompt: instructionsOf(turn),
      tools: turn.tools.map((tool) => {
        // Codex is given the wire name, by which `#answer` later finds the tool again.
        return { name: tool.wireName, description: tool.description, inputSchema: inputSchemaOf(tool) };
      }),
      mcpServers: Object.fromEntries(Object.keys(turn.mcpServers).map((name) => [name, addressOf(name, tools)])),
    });
  }

  /** Takes up the thread of a run that had paused, or begins one. Gives what is known of it from before. */
  async #openThread(start: object): Promise<Session | null> {
    // The file is read only for a turn that resumes. Without a readable one, or when Codex no
    // longer knows the thread, the code falls through to a new thread.
    const known = this.#options.turn.resume ? await readSession(this.#sessionFile) : null;
    if (known && (await this.#resumeThread(known.threadId, start))) return known;
    const { thread } = fieldsOf(await this.#server.request("thread/start", start));
    // Throws when the reply has no id, as no prompt could be addressed without it.
    this.#threadId = z.string().parse(fieldsOf(thread)["id"]);
    return null;
  }

  get #sessionFile(): string {
    return join(this.#options.program.folder, "session.json");
  }

  /** For the process that goes on after a pause. */
  #keepSession(used: Session["used"]): void {
    const session: Session = { threadId: this.#threadId, used };
    // Written beside the file and then renamed over it, so a process that stops midway leaves the
    // earlier session whole. The mode lets only the owner read it.
    writeFileSync(`${this.#sessionFile}.new`, JSON.stringify(session), { mode: 0o600 });
    renameSync(`${this.#sessionFile}.new`, this.#sessionFile);
  }

  async #resumeThread(threadId: string, start: object): Promise<boolean> {
    try {
      await this.#server.request("thread/resume", { ...start, threadId, excludeTurns: true });
      // Set only after Codex has accepted the thread, so a refused id is not kept.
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
    // The opening prompt has no message id. The effort is left out altogether when there is none
    // for this turn.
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
    // The call id is checked as well, since the shared turn needs it. Every other request still
    // gets an error, so that Codex does not wait for a reply.
    if (method !== "item/tool/call" || typeof callId !== "string")
      return this.#server.respondError(id, METHOD_NOT_FOUND, `${method} is not available in Tarnwick.`);
    // An unknown name gives undefined, which is passed on together with the name for the shared
    // turn to deal with.
    const tool = this.#options.turn.tools.find((offered) => offered.wireName === name);
    const { ok: success, content } = await this.#shared.call({ id: callId, tool, name, args });
    this.#server.respond(id, { contentItems: content.map(toContentItem), success });
  }
}

/** The instructions are the same for all agents, and name tools as the others call them. */
export function instructionsOf({ systemPrompt, tools }: Pick<Turn, "systemPrompt" | "tools">): string {
  const renamed = tools.filter(({ name, wireName }) => name !== wireName);
  if (renamed.length === 0) return systemPrompt;
  // A tool named `read` with the wire name `files_read` is told as: read is `files_read`. Tools
  // whose two names are equal are left out.
  const names = renamed.map(({ name, wireName }) => `${name} is \`${wireName}\``).join(", ");
  return `${systemPrompt}\n\nSome of your tools have other names than in these instructions: ${names}. Codex's own \`apply_patch\` reaches no file.`;
}

/** Codex itself would tell the date before all that was said, which then is another text on another day. */
function codexOpening(turn: Turn): string {
  const { earlier, now } = openingOf(turn);
  // The date stands after the earlier texts, so these begin the same on another day.
  return [...earlier, today(), now].join("\n\n");
}

function addressOf(name: string, tools: ToolServer): CodexMcpServer {
  const { url, headers } = tools.address(name);
  return { url, http_headers: headers };
}

async function readSession(file: string): Promise<Session | null> {
  try {
    // A missing file, broken JSON and a wrong shape all end in the same null.
    return sessionSchema.parse(JSON.parse(await readFile(file, "utf8")));
  } catch {
    return null; // It begins again, and is told what was said.
  }
}

/**
 * Pictures travel inside the message as data URLs, so a PNG begins with `data:image/png;base64,`.
 */
function toContentItem(part: ToolContent): object {
  if (part.type === "text") return { type: "inputText", text: part.text };
  return { type: "inputImage", imageUrl: `data:${part.mediaType};base64,${part.base64}` };
}
