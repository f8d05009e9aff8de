import { hash } from "node:crypto";
import { z } from "zod";
import { HEADER_NAME_MAX, MCP_ENVIRONMENT_MAX, MCP_HEADERS_MAX, PROJECT_SERVERS_MAX } from "#ipc/mcp.ts";
import { MCP_ENV_NAME, MCP_HEADER_NAME, MCP_LIMITS } from "#shared/mcp/limits.ts";
import { McpRefused } from "#shared/mcp/refused.ts";

export const PROJECT_MCP_FILE = ".mcp.json";

const SLUG_MAX = 40;

const REFERENCE = /\$\{([A-Za-z_][A-Za-z0-9_]*)(?::-([^}]*))?\}/g;

/** A server as the file declares it. An approval is about these fields, in this order. */
export type ProjectServer =
  | { name: string; key: string; kind: "local"; command: string[]; env: Record<string, string> }
  | {
      name: string;
      key: string;
      kind: "remote";
      transport: "http" | "sse";
      url: string;
      headers: Record<string, string>;
    };

export type ProjectServers = {
  servers: ProjectServer[];
  /** What is wrong with the file, or with servers that are therefore left out. */
  problems: string[];
};

const objectSchema = z.record(z.string(), z.unknown());
const textsSchema = z.record(z.string(), z.string());

/** A server that can't be used as it is declared. */
class Misdeclared extends Error {}

export function parseProjectMcp(text: string): ProjectServers {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    return { servers: [], problems: [`${PROJECT_MCP_FILE} is not valid JSON.`] };
  }
  const declared = z.object({ mcpServers: objectSchema.default({}) }).safeParse(file).data?.mcpServers;
  if (!declared) return { servers: [], problems: [`${PROJECT_MCP_FILE} needs an "mcpServers" object.`] };

  const servers: ProjectServer[] = [];
  const problems: string[] = [];
  for (const [name, entry] of Object.entries(declared)) {
    try {
      // The person has to see all that they say yes to.
      if (servers.length === PROJECT_SERVERS_MAX) throw new Misdeclared("there are too many servers before it.");
      const server = serverOf(name, freeKey(name, servers), entry);
      const referred = referredVariables(server);
      if (referred.length > MCP_ENVIRONMENT_MAX || referred.some((variable) => variable.length > MCP_LIMITS.envName))
        throw new Misdeclared("it refers to too many variables, or to one whose name is too long.");
      servers.push(server);
    } catch (error) {
      if (!(error instanceof Misdeclared)) throw error;
      problems.push(`${name}: ${error.message}`);
    }
  }
  return { servers, problems };
}

function serverOf(name: string, key: string, entry: unknown): ProjectServer {
  if (!name.trim() || name.length > MCP_LIMITS.name) throw new Misdeclared("the name is empty or too long.");
  const declared = objectSchema.safeParse(entry).data;
  if (!declared) throw new Misdeclared("not an object.");
  const type = declared["type"] ?? ("url" in declared ? "http" : "stdio");
  if (type === "stdio") return { name, key, kind: "local", ...localFields(declared) };
  if (type !== "http" && type !== "sse" && type !== "streamable-http")
    throw new Misdeclared(`type ${JSON.stringify(type)} is not stdio, http or sse.`);
  return { name, key, kind: "remote", transport: type === "sse" ? "sse" : "http", ...remoteFields(declared) };
}

function localFields({ command: program, args, env = {} }: Record<string, unknown>) {
  if (typeof program !== "string" || !program.trim()) throw new Misdeclared('"command" must be a string.');
  const parts = z.array(z.string()).safeParse(args ?? []).data;
  if (!parts) throw new Misdeclared('"args" must be a list of strings.');
  const command = [program, ...parts];
  const variables = textsSchema.safeParse(env).data;
  const names = Object.keys(variables ?? {});
  if (!variables || names.some((name) => !MCP_ENV_NAME.test(name)))
    throw new Misdeclared('"env" must map variable names to strings.');
  if (names.length > MCP_ENVIRONMENT_MAX || names.some((name) => name.length > MCP_LIMITS.envName))
    throw new Misdeclared('"env" has too many variables, or one whose name is too long.');
  if (
    command.length > MCP_LIMITS.commandParts ||
    command.some((part) => part.length > MCP_LIMITS.commandPart || part.includes("\0"))
  )
    throw new Misdeclared("the command is too long.");
  return { command, env: variables };
}

function remoteFields({ url, headers = {} }: Record<string, unknown>) {
  if (typeof url !== "string" || !url.trim() || url.length > MCP_LIMITS.url)
    throw new Misdeclared('"url" must be a string.');
  const values = textsSchema.safeParse(headers).data;
  const names = Object.keys(values ?? {});
  if (!values || names.some((name) => !MCP_HEADER_NAME.test(name)))
    throw new Misdeclared('"headers" must map header names to strings.');
  if (names.length > MCP_HEADERS_MAX || names.some((name) => name.length > HEADER_NAME_MAX))
    throw new Misdeclared('"headers" has too many headers, or one whose name is too long.');
  return { url, headers: values };
}

/** The name by which runs know the server. No server of the device has one that begins so. */
function freeKey(name: string, servers: readonly ProjectServer[]): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, SLUG_MAX);
  const key = `${PROJECT_SERVER_KEY}${slug || "server"}`;
  const isTaken = (candidate: string) => servers.some((server) => server.key === candidate);
  if (!isTaken(key)) return key;
  let number = 2;
  while (isTaken(`${key}-${number}`)) number++;
  return `${key}-${number}`;
}

export const PROJECT_SERVER_KEY = "project-";

/** Changes with everything that the file says of the server. */
export function serverDigest(server: ProjectServer): string {
  return digestOf(server);
}

/** Tells whether the file still holds what was shown: all servers, as they are declared and in their order. */
export function projectMcpDigest(servers: readonly ProjectServer[]): string {
  return digestOf(servers.map(serverDigest));
}

function digestOf(value: unknown): string {
  return hash("sha256", JSON.stringify(value)).slice(0, 16);
}

/** What an approval is about. Whoever writes the file could find two contents that share a short digest. */
export function contentDigest(servers: readonly ProjectServer[]): string {
  return hash("sha256", JSON.stringify(servers));
}

/** The environment variables whose values the server is given. */
export function referredVariables(server: ProjectServer): string[] {
  const texts =
    server.kind === "local"
      ? [...server.command, ...Object.values(server.env)]
      : [server.url, ...Object.values(server.headers)];
  return [...new Set(texts.flatMap((text) => [...text.matchAll(REFERENCE)].map(([, variable]) => variable!)))];
}

/** The server with the references to environment variables replaced by their values. */
export function expandServer(server: ProjectServer, env: NodeJS.ProcessEnv): ProjectServer {
  const expand = (text: string) =>
    text.replace(REFERENCE, (_, variable: string, fallback?: string) => {
      const value = env[variable] || fallback;
      if (value !== undefined) return value;
      throw new McpRefused(
        `${server.name} needs the environment variable ${variable}, which is not set where tarn's controller runs.`,
      );
    });
  const expandValues = (values: Record<string, string>) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, expand(value)]));
  return server.kind === "local"
    ? { ...server, command: server.command.map(expand), env: expandValues(server.env) }
    : { ...server, url: expand(server.url), headers: expandValues(server.headers) };
}
