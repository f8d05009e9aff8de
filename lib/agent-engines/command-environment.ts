import type { ShellEnv } from "#shared/product/shell-env.ts";
import { type Environment, type SourceEnvironment, setVariables } from "./account-environment.ts";
import { RUN_AS_SCRIPT } from "./environment.ts";
import { CLAUDE_CODE_API_KEY_VARIABLES, PROVIDER_ENV_KEYS } from "./key-variables.ts";

const KEPT_FROM_COMMANDS = new Set<string>([
  ...CLAUDE_CODE_API_KEY_VARIABLES,
  ...Object.values(PROVIDER_ENV_KEYS),
  RUN_AS_SCRIPT,
]);

/**
 * The environment of a command that an agent runs in the person's folder: the engine's without its keys and its own
 * settings, which the agent would read in the command's output, and over it the person's shell.
 */
export function commandEnvironment(engine: SourceEnvironment, shell: ShellEnv = {}): Environment {
  const inherited = Object.entries(engine).filter(
    ([name]) => !KEPT_FROM_COMMANDS.has(name) && !name.startsWith("TARN_"),
  );
  return { ...setVariables(Object.fromEntries(inherited)), ...shell };
}
