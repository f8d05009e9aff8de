import type { AgentProcess } from "../../agent-process.ts";
import { startAgentProcess } from "../../agent-process.ts";
import { buildCodexAppServerArgs } from "../../codex/app-server-arguments.ts";
import { CodexAppServerRpc } from "../../codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "../../codex/environment.ts";
import { prepareIsolatedCodexHome } from "../../codex/isolated-home.ts";
import { newHomeIn } from "../../codex/new-home.ts";
import type { ProgramStart } from "../agents/program-start.ts";
import { SessionFolder, TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import { ToolServer } from "../agents/tool-server.ts";

type Parts = { agent: AgentProcess; folder: SessionFolder; tools: ToolServer };

/** A running Codex with a home of its own, which keeps the thread of a run that pauses. */
export class CodexProgram implements AsyncDisposable {
  readonly server: CodexAppServerRpc;
  /** Serves the tools that it does not get with its thread. */
  readonly tools: ToolServer;
  /** Settles when it can be spoken with. */
  readonly opened: Promise<void>;
  readonly #agent: AgentProcess;
  readonly #folder: SessionFolder;

  private constructor({ agent, folder, tools }: Parts) {
    this.#agent = agent;
    this.#folder = folder;
    this.tools = tools;
    this.server = new CodexAppServerRpc(agent.child);
    this.opened = this.server.open();
    this.opened.catch(() => {}); // Who speaks with it hears of it.
  }

  static async start({ binary, environment, payload, turn, signal }: ProgramStart): Promise<CodexProgram> {
    const root = environment["TARN_CODEX_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    // Ends what there is already when a later part fails.
    await using started = new AsyncDisposableStack();
    const folder = started.use(SessionFolder.make({ root, runId: payload.input.queryId, turnId: turn.runId, signal }));
    const scratch = environment["TARN_ENGINE_SCRATCH_DIR"];
    const home = await prepareIsolatedCodexHome(folder.path, environment, {
      newHome: scratch && newHomeIn(scratch),
    });
    const agent = startAgentProcess({
      binary,
      args: buildCodexAppServerArgs(),
      cwd: folder.path,
      env: buildCodexEnvironment(binary, environment, home),
      signal,
    });
    started.defer(() => agent.end());
    const tools = await ToolServer.start();
    started.move();
    return new CodexProgram({ agent, folder, tools });
  }

  get folder(): string {
    return this.#folder.path;
  }

  stderrTail(): string {
    return this.#agent.stderrTail();
  }

  end(): Promise<void> {
    return this.#agent.end();
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.end();
    this.tools[Symbol.dispose]();
    await this.#folder[Symbol.asyncDispose]();
  }
}
