import { homedir } from "node:os";
import { accountName } from "#lib/runtime/account-name.ts";
import { networkEnvironment } from "#lib/runtime/network-environment.ts";
import type { EngineFamily } from "#shared/engines/engine-id.ts";

const PASSTHROUGH = ["TMPDIR", "LANG", "LC_ALL", "LC_CTYPE", "SHELL"];
/** Where each agent keeps its settings and its sign-in. */
const CONFIGURATION: Partial<Record<EngineFamily, string[]>> = {
  codex: ["CODEX_HOME"],
  "claude-code": ["CLAUDE_CONFIG_DIR", "XDG_CONFIG_HOME"],
};

export const AGENT_FOLDERS: readonly string[] = Object.values(CONFIGURATION).flat();

export type Environment = Record<string, string>;
export type SourceEnvironment = Readonly<Record<string, string | undefined>>;

/** What an agent's program needs of the person's environment, with the API key that it may run on. */
export function providerAccountEnvironment(
  family: EngineFamily,
  source: SourceEnvironment,
  keyEnv: Environment = {},
): Environment {
  const { HOME, USER, LOGNAME } = source;
  const passed = [...PASSTHROUGH, ...(CONFIGURATION[family] ?? [])];
  return {
    HOME: HOME || homedir(),
    USER: USER || LOGNAME || accountName(),
    LOGNAME: LOGNAME || USER || accountName(),
    ...setVariables(Object.fromEntries(passed.map((name) => [name, source[name]]))),
    ...networkEnvironment(source),
    ...(family === "api" ? {} : keyEnv),
  };
}

/** The variables that have a value. */
export function setVariables(variables: Record<string, string | null | undefined>): Environment {
  const isSet = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === "string";
  return Object.fromEntries(Object.entries(variables).filter(isSet));
}
