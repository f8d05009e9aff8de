import { SYSTEM_FOLDERS } from "#lib/agent-engines/environment.ts";

/** What a local server gets of the person's environment. An application that the desktop started may have a short path. */
export function stdioServerEnvironment({ PATH = "", HOME }: NodeJS.ProcessEnv): Record<string, string> {
  const folders = new Set([...PATH.split(":").filter(Boolean), ...SYSTEM_FOLDERS]);
  return { PATH: [...folders].join(":"), ...(HOME && { HOME }) };
}
