import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import { CLAUDE_CODE_API_KEY_VARIABLES } from "#lib/agent-engines/key-variables.ts";
import { readLoginShellVariables } from "#lib/agent-engines/login-shell.ts";
import { TimeLimitReached } from "#shared/time-limit.ts";
import type { Settings } from "../storage/settings.ts";
import type { SubscriptionProvider } from "./subscription-usage.ts";

type SourceEnvironment = Readonly<Record<string, string | undefined>>;
type Variables = Record<string, string>;

const allowedKey = (provider: SubscriptionProvider) => `provider.api-key-allowed.${provider}`;

/** Whether the person lets an agent run on an API key, which is billed per token. */
export function apiKeyAllowed(settings: Pick<Settings, "get">, provider: SubscriptionProvider): boolean {
  try {
    return settings.get(allowedKey(provider)) === true;
  } catch {
    return false; // Nobody may be billed by accident.
  }
}

export function setApiKeyAllowed(
  settings: Pick<Settings, "set">,
  provider: SubscriptionProvider,
  allowed: boolean,
): void {
  settings.set(allowedKey(provider), allowed);
}

const settingsSchema = z.object({ env: z.record(z.string(), z.unknown()) });

/** The variables with which the person gave Claude Code an API key: in their shell, or in its own settings. */
export async function findClaudeKeyVariables(
  source: SourceEnvironment,
): Promise<{ variables: Variables; from: "shell" | "settings" } | null> {
  const inShell = await readLoginShellVariables(CLAUDE_CODE_API_KEY_VARIABLES, source, () => {
    throw new TimeLimitReached();
  });
  if (holdsKey(inShell)) return { variables: inShell, from: "shell" };
  const inSettings = await readClaudeSettingsKeyVariables(source);
  return holdsKey(inSettings) ? { variables: inSettings, from: "settings" } : null;
}

/** An address alone is no key. */
const holdsKey = (variables: Variables) => "ANTHROPIC_API_KEY" in variables || "ANTHROPIC_AUTH_TOKEN" in variables;

async function readClaudeSettingsKeyVariables(source: SourceEnvironment): Promise<Variables> {
  const folder = source["CLAUDE_CONFIG_DIR"] || join(source["HOME"] || homedir(), ".claude");
  try {
    const { env } = settingsSchema.parse(JSON.parse(await readFile(join(folder, "settings.json"), "utf8")));
    const isKey = (entry: [string, unknown]): entry is [string, string] =>
      CLAUDE_CODE_API_KEY_VARIABLES.some((name) => name === entry[0]) &&
      typeof entry[1] === "string" &&
      entry[1] !== "";
    return Object.fromEntries(Object.entries(env).filter(isKey));
  } catch {
    return {}; // Most people have no such settings.
  }
}
