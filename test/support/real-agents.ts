import { existsSync } from "node:fs";
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "./temporary-folder.ts";

const folder = process.env["TARN_TEST_AGENTS_DIR"] ?? "/opt/tarnwick-agents";
// The programs themselves: what npm links to needs a `node` on the path, or an install script that did not run.
const PROGRAMS = {
  codex: "@openai/codex-linux-x64/vendor/x86_64-unknown-linux-musl/bin/codex",
  claude: "@anthropic-ai/claude-code-linux-x64/claude",
};

export type RealAgent = keyof typeof PROGRAMS;

/** Where the installed program of an agent is, or null. */
export function findRealAgent(agent: RealAgent): string | null {
  const path = join(folder, "node_modules", PROGRAMS[agent]);
  return existsSync(path) ? path : null;
}

/** Stand-ins for the binaries of both agents: the real programs, signed in as it seems, on a model of the test. */
export interface RealAgents {
  codex: string;
  claude: string;
  /** The empty home that both work in, whatever environment they get. */
  home: string;
}

export interface AgentSignIns {
  /** What `codex login status` says; null signs out. */
  codex?: string | null;
  /** What `claude auth status --json` says. */
  claude?: object;
  /** What the programs themselves get in their environment. */
  variables?: Record<string, string>;
}

/** Both real agents, with every model request going to the server at `modelUrl`, for the running test. */
export async function realAgents(modelUrl: string, signIns?: AgentSignIns): Promise<RealAgents> {
  return realAgentsIn(await temporaryFolder(), modelUrl, signIns);
}

/** The same in an empty folder that its owner removes. */
export async function realAgentsIn(bin: string, modelUrl: string, signIns: AgentSignIns = {}): Promise<RealAgents> {
  const { codex = "Logged in using ChatGPT", variables = {} } = signIns;
  const { claude = { loggedIn: true, authMethod: "claude.ai", subscriptionType: "max" } } = signIns;
  const home = join(bin, "home");
  await mkdir(home);
  const signedIn = "loggedIn" in claude && claude.loggedIn === true;
  const provider = `model_providers.local={name="local",base_url="${modelUrl}/v1",wire_api="responses"}`;
  // Signed in, Codex also asks there about the account.
  const account = `chatgpt_base_url="${modelUrl}/backend-api/"`;
  const scripts = {
    codex: `[ "$1" = login ] && { echo ${quoted(codex ?? "Not logged in")} >&2; exit ${codex === null ? 1 : 0}; }
exec ${quoted(installed("codex"))} "$@" -c model_provider=local -c ${quoted(provider)} -c ${quoted(account)}`,
    claude: `case "$*" in *"auth status"*) echo ${quoted(JSON.stringify(claude))}; exit ${signedIn ? 0 : 1};; esac
export ANTHROPIC_BASE_URL=${quoted(modelUrl)} ANTHROPIC_API_KEY=made-up CLAUDE_CODE_MAX_RETRIES=1
exec ${quoted(installed("claude"))} "$@"`,
  };
  const exported = Object.entries({ HOME: home, ...variables }).map(([name, value]) => `${name}=${quoted(value)}`);
  for (const [name, script] of Object.entries(scripts)) {
    await writeFile(join(bin, name), `#!/bin/sh\nexport ${exported.join(" ")}\n${script}\n`);
    await chmod(join(bin, name), 0o755);
  }
  return { codex: join(bin, "codex"), claude: join(bin, "claude"), home };
}

function installed(agent: RealAgent): string {
  const path = findRealAgent(agent);
  if (!path) throw new Error(`${agent} is not installed in ${folder}; .ci/run tells how.`);
  return path;
}

const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
