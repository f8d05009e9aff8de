import type { Environment } from "../../account-environment.ts";
import { type AgentProcess, startAgentProcess } from "../../agent-process.ts";
import { buildCodexAppServerArgs } from "../../codex/app-server-arguments.ts";
import { CodexAppServerRpc } from "../../codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "../../codex/environment.ts";
import { prepareIsolatedCodexHome } from "../../codex/isolated-home.ts";
import { SessionFolder } from "../agents/session-folder.ts";

export type CodexProgramOptions = {
  binary: string;
  environment: Environment;
  /** Keeps the sessions of all runs. */
  root: string;
  runId: string;
  turnId: string;
  signal: AbortSignal;
};

/** A running Codex with a home of its own, which keeps the thread of a run that pauses. */
export class CodexProgram implements AsyncDisposable {
  readonly server: CodexAppServerRpc;
  /** Settles when it can be spoken with. */
  readonly opened: Promise<void>;
  readonly #agent: AgentProcess;
  readonly #folder: SessionFolder;

  private constructor(agent: AgentProcess, folder: SessionFolder) {
    this.#agent = agent;
    this.#folder = folder;
    this.server = new CodexAppServerRpc(agent.child);
    this.opened = this.server.open();
    this.opened.catch(() => {}); // Who speaks with it hears of it.
  }

  static async start({ binary, environment, ...place }: CodexProgramOptions): Promise<CodexProgram> {
    const folder = await SessionFolder.make(place);
    const home = await prepareIsolatedCodexHome(folder.path, environment);
    const agent = startAgentProcess({
      binary,
      args: buildCodexAppServerArgs(),
      cwd: folder.path,
      env: buildCodexEnvironment(binary, environment, home),
      signal: place.signal,
    });
    return new CodexProgram(agent, folder);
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
    await this.#folder[Symbol.asyncDispose]();
  }
}
