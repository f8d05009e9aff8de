import { homedir } from "node:os";
import { dirname } from "node:path";
import { networkEnvironment } from "#lib/runtime/network-environment.ts";
import type { Environment, SourceEnvironment } from "./account-environment.ts";
import { SYSTEM_FOLDERS } from "./environment.ts";

const PASSED = [
  "TMPDIR",
  "TMP",
  "TEMP",
  "LANG",
  "LC_ALL",
  "LC_CTYPE",
  "SHELL",
  "USER",
  "LOGNAME",
  "XDG_CONFIG_HOME",
] as const;

/** What every command-line agent gets of an environment. Nothing else passes, above all no key of another program. */
export function agentEnvironment(binary: string, source: SourceEnvironment, more: readonly string[]): Environment {
  const passed = [...PASSED, ...more].flatMap((name) => (source[name] ? [[name, source[name]] as const] : []));
  return {
    HOME: source["HOME"] || homedir(),
    PATH: [dirname(binary), ...SYSTEM_FOLDERS].join(":"),
    ...Object.fromEntries(passed),
    ...networkEnvironment(source),
  };
}
