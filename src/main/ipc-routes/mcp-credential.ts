/*
 * Turns the environment of a local MCP connection, or the token and headers of a remote one, into
 * a JSON text to seal. Beside that text stand facts without values: a kind, a flag and names. Both
 * builders send their pairs through the same trimming and name check, so the listed names match
 * what the payload holds. A bad name throws before a credential exists.
 */
import { MCP_ENV_NAME, MCP_HEADER_NAME } from "#shared/mcp/limits.ts";
import { McpIntegrationError } from "#shared/mcp/refused.ts";

type NameValues = Record<string, string>;

/** What is stored of a connection's credentials: the text to seal, and what may be known without unsealing it. */
export type McpCredential = {
  kind: "local" | "remote";
  payload: string;
  hasToken: boolean;
  headerNames: string[];
  envNames: string[];
};

export function localMcpCredential(environment: NameValues | undefined): McpCredential {
  const values = normalizeMcpEnvironment(environment);
  return {
    kind: "local",
    payload: JSON.stringify({ kind: "local", environment: values }),
    hasToken: false,
    headerNames: [],
    envNames: Object.keys(values),
  };
}

export function remoteMcpCredential(input: {
  accessToken?: string | undefined;
  headers?: NameValues | undefined;
}): McpCredential {
  // A token of blanks trims to "", which is falsy: the payload then leaves it out and hasToken is
  // false.
  const accessToken = input.accessToken?.trim();
  const headers = normalizeMcpNameValues(input.headers, {
    pattern: MCP_HEADER_NAME,
    invalid: (name) => `Invalid header name: ${name}`,
  });
  const headerNames = Object.keys(headers);
  return {
    kind: "remote",
    payload: JSON.stringify({
      kind: "remote",
      ...(accessToken && { accessToken }),
      ...(headerNames.length > 0 && { headers }),
    }),
    hasToken: Boolean(accessToken),
    headerNames,
    envNames: [],
  };
}

function normalizeMcpEnvironment(environment: NameValues | undefined): NameValues {
  return normalizeMcpNameValues(environment, {
    pattern: MCP_ENV_NAME,
    invalid: (name) => `Invalid environment variable name: ${name}`,
  });
}

/** Trims names and values, and leaves out a name without a value. */
function normalizeMcpNameValues(
  pairs: NameValues = {},
  { pattern, invalid }: { pattern: RegExp; invalid(name: string): string },
): NameValues {
  const trimmed = Object.entries(pairs).map(([name, value]) => [name.trim(), value.trim()] as const);
  // Runs before blank values are dropped, so a bad name is refused even when it has no value.
  for (const [name] of trimmed) if (!pattern.test(name)) throw new McpIntegrationError(invalid(name));
  // Names that become equal by trimming merge, and the later value wins: { "A": "1", " A ": "2" }
  // gives { A: "2" }. A blank later value is filtered out first and cannot erase the earlier one.
  return Object.fromEntries(trimmed.filter(([, value]) => value !== ""));
}
