import type { ShellEnv } from "#shared/product/shell-env.ts";
import { type Environment, type SourceEnvironment, setVariables } from "./account-environment.ts";
import { ARCHIVES_AS_FILES, RUN_AS_SCRIPT } from "./environment.ts";
import { isModelKey } from "./key-variables.ts";

/**
 * The environment of a command that an agent runs in the person's folder: the engine's, and over it the person's shell.
 * Model keys and the engine's own settings stay out of both, since the agent would read them in the command's output.
 */
export function commandEnvironment(engine: SourceEnvironment, shell: ShellEnv = {}): Environment {
  const variables = Object.entries({ ...engine, ...shell });
  return setVariables(Object.fromEntries(variables.filter(([name]) => !isKeptFromCommands(name))));
}

const OF_THE_SHELL = [RUN_AS_SCRIPT, ARCHIVES_AS_FILES];

function isKeptFromCommands(name: string): boolean {
  return isModelKey(name) || OF_THE_SHELL.includes(name) || name.startsWith("TARN_");
}
