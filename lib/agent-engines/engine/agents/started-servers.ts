import type { Environment } from "../../account-environment.ts";
import type { McpServerEntry } from "../../run-payload.ts";

export type StartedServer = { command: string; args: string[]; env: Environment };

/** How an agent starts the tool servers of a run. `env` holds what it would otherwise pass on to them. */
export function startedServers(
  servers: Readonly<Record<string, McpServerEntry>>,
  env: Environment = {},
): Record<string, StartedServer> {
  const started = Object.entries(servers).map(([name, { command: words, environment }]) => {
    const [command, ...args] = words;
    return [name, { command: command!, args, env: { ...env, ...environment } }] as const;
  });
  return Object.fromEntries(started);
}
