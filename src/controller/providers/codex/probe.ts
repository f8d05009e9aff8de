import { z } from "zod";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { runAgentCommand } from "#lib/agent-engines/agent-command.ts";
import { buildCodexEnvironment } from "#lib/agent-engines/codex/environment.ts";
import { prepareIsolatedCodexHome } from "#lib/agent-engines/codex/isolated-home.ts";
import { inFolderOfItsOwn } from "#lib/agent-engines/own-folder.ts";
import { unlessLate } from "#shared/time-limit.ts";
import { askAppServer } from "./ask-app-server.ts";

const MODEL_ID = /^[a-z0-9][a-z0-9._-]*$/i;
const MODELS_PER_PAGE = 100;
/** Signs in with a file, whatever the person's settings say of where to keep it. */
export const LOGIN_IN_FILE = "codex login -c cli_auth_credentials_store=file";

export type CodexProbe = {
  message: string;
  /** What the program says of its version. */
  version?: string;
} & (
  | { state: "ready"; models: string[]; signIn: "api-key" | "chatgpt" | "unknown" }
  | { state: "not-found" | "unsupported" | "not-authenticated" | "in-keychain" | "error" }
);

/** Finds out whether a Codex program can serve runs, how it is signed in, and its models. */
export async function probeCodex(
  binary: string | null,
  source: SourceEnvironment,
  options: { newHome?: string | undefined } = {},
): Promise<CodexProbe> {
  if (binary === null) {
    return { state: "not-found", message: "Codex was not found. Install the Codex CLI, then check again." };
  }
  const env = buildCodexEnvironment(binary, source);
  const run = (...args: string[]) => runAgentCommand({ binary, args, env });
  const [named, help] = await Promise.all([run("--version"), run("app-server", "--help")]);
  if (!named.ok || !help.ok) {
    return { state: "error", message: "Codex could not be inspected. Check the installation and try again." };
  }
  const version = named.stdout ? { version: named.stdout } : {};
  if (!/--stdio|stdio:\/\//.test(help.stdout)) {
    const message = "Update Codex to a version that supports App Server over stdio.";
    return { state: "unsupported", message, ...version };
  }
  // Runs have a home of their own, with the sign-in but without the settings of the person's.
  const login = await inFolderOfItsOwn("codex-login", async (folder) => {
    const home = await prepareIsolatedCodexHome(folder, source);
    return runAgentCommand({ binary, args: ["login", "status"], env: buildCodexEnvironment(binary, source, home) });
  });
  if (!login.ok) {
    // What the keychain holds is found from the person's own home alone.
    if ((await run("login", "status")).ok) {
      const message = `Codex keeps its sign-in in the keychain, where Tarnwick runs cannot use it. Run \`${LOGIN_IN_FILE}\`, then check again.`;
      return { state: "in-keychain", message, ...version };
    }
    const message = "Codex is installed but signed out. Run `codex login`, then check again.";
    return { state: "not-authenticated", message, ...version };
  }
  // One that lists none is no more use than one that doesn't answer.
  const models = await listCodexModels(binary, source, options).catch(unlessLate([]));
  if (models.length === 0) {
    const message = "Codex is signed in, but its available models could not be loaded. Try again.";
    return { state: "error", message, ...version };
  }
  const signIn = signInOf(`${login.stdout}\n${login.stderr}`);
  return { state: "ready", message: "Codex is authenticated and ready for local runs.", models, signIn, ...version };
}

function signInOf(status: string): "api-key" | "chatgpt" | "unknown" {
  if (/api key/i.test(status)) return "api-key";
  return /chatgpt/i.test(status) ? "chatgpt" : "unknown";
}

const modelListSchema = z.object({
  data: z.array(
    z.object({ model: z.string().optional().catch(undefined), id: z.string().optional().catch(undefined) }),
  ),
});

/** The models that Codex offers to the person's account, once each. */
export async function listCodexModels(
  binary: string,
  env: SourceEnvironment,
  options: { newHome?: string | undefined } = {},
): Promise<string[]> {
  const answer = await askAppServer({
    binary,
    env,
    client: "tarnwick_desktop_probe",
    method: "model/list",
    params: { limit: MODELS_PER_PAGE, includeHidden: false },
    ...options,
  });
  const ids = modelListSchema.parse(answer).data.map(({ model, id }) => model ?? id ?? "");
  return [...new Set(ids.filter((id) => MODEL_ID.test(id)))];
}
