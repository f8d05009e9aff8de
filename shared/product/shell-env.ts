import { z } from "zod";

const MAX_VARIABLES = 1_000;
const MAX_NAME = 256;
const MAX_VALUE = 32_768;

const SET_BY_TARN = new Set([
  "PWD",
  "OLDPWD",
  "SHLVL",
  "_",
  "SHELLOPTS",
  "BASHOPTS",
  "UID",
  "EUID",
  "PPID",
  "ELECTRON_RUN_AS_NODE",
]);

/** The person's shell environment that a prompt brings along for the tools of a "directory" thread. */
export const shellEnvSchema = z.record(z.string(), z.string()).superRefine((env, context) => {
  const variables = Object.entries(env);
  if (variables.length > MAX_VARIABLES) {
    context.addIssue(`At most ${MAX_VARIABLES} variables.`);
    return;
  }
  for (const [name, value] of variables) {
    const message = faultOf(name, value);
    if (message) context.addIssue({ code: "custom", path: [name], message });
  }
});
export type ShellEnv = z.infer<typeof shellEnvSchema>;

function faultOf(name: string, value: string): string | undefined {
  if (name.length > MAX_NAME || !/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) {
    return `A variable's name has at most ${MAX_NAME} letters, digits and underscores and starts with no digit.`;
  }
  if (SET_BY_TARN.has(name) || name.startsWith("TARN_")) return "Tarn sets this variable itself.";
  if (value.length < 1 || value.length > MAX_VALUE) return `A variable's value has 1 to ${MAX_VALUE} characters.`;
  if (/[\x00-\x1f\x7f]/.test(value)) return "Control characters are not allowed.";
  return undefined;
}

/** The variables that a stored prompt keeps: where tools are found. All others may hold secrets. */
export const PERSISTED_SHELL_ENV_KEYS = [
  "PATH",
  "NVM_DIR",
  "NVM_BIN",
  "VOLTA_HOME",
  "PNPM_HOME",
  "BUN_INSTALL",
  "ASDF_DIR",
  "ASDF_DATA_DIR",
  "MISE_DATA_DIR",
  "MISE_CONFIG_DIR",
  "RBENV_ROOT",
  "PYENV_ROOT",
  "CARGO_HOME",
  "RUSTUP_HOME",
  "GOPATH",
  "JAVA_HOME",
  "GEM_HOME",
  "GEM_PATH",
  "GEM_ROOT",
  "MY_RUBY_HOME",
  "RUBY_ROOT",
  "VIRTUAL_ENV",
  "CONDA_PREFIX",
  "GOROOT",
] as const;

/** The part of an environment that may be stored, or nothing when no such variable is set. */
export function persistedShellEnv(env: ShellEnv): ShellEnv | undefined {
  const kept = PERSISTED_SHELL_ENV_KEYS.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]]));
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}
