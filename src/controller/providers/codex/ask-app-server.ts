import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { startAgentProcess } from "#lib/agent-engines/agent-process.ts";
import { CodexAppServerRpc } from "#lib/agent-engines/codex/app-server-rpc.ts";
import { buildCodexEnvironment } from "#lib/agent-engines/codex/environment.ts";
import { prepareIsolatedCodexHome } from "#lib/agent-engines/codex/isolated-home.ts";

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
};

/**
 * Asks a Codex that lives for this one question, in a home of its own. Fails with an `AppServerError` when Codex
 * refuses the question, and otherwise when it does not answer in time.
 */
export async function askAppServer(question: AppServerQuestion): Promise<unknown> {
  const { binary, env, client, method, params, maxOutput = Number.POSITIVE_INFINITY, signal } = question;
  const folder = await mkdtemp(join(tmpdir(), "tarn-codex-question-"));
  try {
    const home = await prepareIsolatedCodexHome(folder, env);
    const stop = new AbortController();
    const deadline = AbortSignal.any([stop.signal, AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);
    const agent = startAgentProcess({
      binary,
      args: ["app-server", "--stdio"],
      cwd: home,
      env: buildCodexEnvironment(binary, env, home),
      signal: deadline,
    });
    let output = 0;
    agent.child.stdout.on("data", (bytes: Uint8Array) => {
      output += bytes.length;
      if (output > maxOutput) stop.abort();
    });
    try {
      // The end of the process ends the requests.
      const server = new CodexAppServerRpc(agent.child);
      await server.request("initialize", { clientInfo: { name: client, title: "Tarn Local", version: "1.0.0" } });
      server.notify("initialized", {});
      return await server.request(method, params);
    } finally {
      await agent.end();
    }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
}
