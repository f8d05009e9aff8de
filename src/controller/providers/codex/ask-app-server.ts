import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { startAgentProcess } from "#lib/agent-engines/agent-process.ts";
import { CodexAppServerRpc } from "#lib/agent-engines/codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "#lib/agent-engines/codex/environment.ts";
import { prepareIsolatedCodexHome } from "#lib/agent-engines/codex/isolated-home.ts";
import { keepNewHome } from "#lib/agent-engines/codex/new-home.ts";
import { inFolderOfItsOwn } from "#lib/agent-engines/own-folder.ts";
import { timeLimit } from "#shared/time-limit.ts";

const TIMEOUT_MS = 8_000;

export type AppServerQuestion = {
  binary: string;
  env: SourceEnvironment;
  /** By which Codex knows who asks. */
  client: string;
  method: string;
  params: object;
  maxOutput?: number;
  signal?: AbortSignal | undefined;
  /** Where the first files that Codex makes in its new home are kept for others. */
  newHome?: string | undefined;
};

/**
 * Asks a Codex that lives for this one question, in a home of its own. Fails with an `AppServerError` when Codex
 * refuses the question, and with `TimeLimitReached` when it does not answer in time.
 */
export function askAppServer(question: AppServerQuestion): Promise<unknown> {
  const { binary, env, client, method, params, maxOutput = Number.POSITIVE_INFINITY, signal } = question;
  return inFolderOfItsOwn("codex-question", async (folder) => {
    const home = await prepareIsolatedCodexHome(folder, env);
    const tooMuch = new AbortController();
    const late = timeLimit(TIMEOUT_MS);
    const agent = startAgentProcess({
      binary,
      args: ["app-server", "--stdio"],
      cwd: home,
      env: buildCodexEnvironment(binary, env, home),
      signal: AbortSignal.any([tooMuch.signal, late, ...(signal ? [signal] : [])]),
    });
    let output = 0;
    agent.child.stdout.on("data", (bytes: Uint8Array) => {
      output += bytes.length;
      if (output > maxOutput) tooMuch.abort();
    });
    try {
      // The end of the process ends the requests.
      const server = new CodexAppServerRpc(agent.child);
      await server.request("initialize", { clientInfo: { name: client, title: "Tarn Local", version: "1.0.0" } });
      server.notify("initialized", {});
      return await server.request(method, params);
    } catch (error) {
      late.throwIfAborted();
      throw error;
    } finally {
      await agent.end();
      if (question.newHome) await keepNewHome(home, question.newHome).catch(() => {}); // Others make theirs.
    }
  });
}
