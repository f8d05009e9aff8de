import { realpath } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { McpTestResult, ProjectMcpDecision, ProjectMcpView } from "#ipc/mcp.ts";
import { PROJECT_MCP_PROBLEMS_MAX } from "#ipc/mcp.ts";
import { readLoginShellVariables } from "#lib/agent-engines/login-shell.ts";
import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import type { McpServer } from "#lib/mcp/clients/server.ts";
import type { McpToolResult } from "#lib/mcp/clients/server-client.ts";
import { localRemoteMcpUrl } from "#lib/mcp/connect-rules.ts";
import type { RelayedServer } from "#lib/mcp/relay-config.ts";
import { cutText } from "#shared/cut-text.ts";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { McpRefused } from "#shared/mcp/refused.ts";
import { isMissing } from "../../base/paths.ts";
import type { McpStore } from "../../storage/mcp.ts";
import type { Settings } from "../../storage/settings.ts";
import { readSmallFile } from "../../workspace/git/file-content.ts";
import { listingFailure } from "../listing-failure.ts";
import type { RelayedCall, ServerTools } from "../server-tools.ts";
import { stdioServerEnvironment } from "../stdio-environment.ts";
import type { ProjectServer, ProjectServers } from "./mcp-file.ts";
import {
  contentDigest,
  expandServer,
  PROJECT_MCP_FILE,
  parseProjectMcp,
  projectMcpDigest,
  referredVariables,
  serverDigest,
} from "./mcp-file.ts";

const MAX_PROBLEM = 1_000;
/** A project's own servers change while they are worked at. */
const LIST_MAX_AGE_MS = 5 * 60_000;

/** The person waits for all of them, and some take long to start or to be given up. */
const LISTED_AT_ONCE = 4;

const decisionSchema = z.object({ root: z.string(), content: z.string(), approved: z.boolean() });

type ProjectMcpOptions = {
  store: McpStore;
  settings: Settings;
  /** The project's folder. Fails when it can't be read. */
  root(projectId: string): Promise<string>;
  servers: ServerTools;
  /** The environment that the file's servers may refer to. */
  env: NodeJS.ProcessEnv;
};

type LoadedFile = ProjectServers & {
  root: string;
  file: string;
  exists: boolean;
  digest: string;
  approval: ProjectMcpView["approval"];
};

/**
 * The MCP servers that projects declare in a file of their own. None is started or asked before the person has said yes
 * to exactly what the file holds. It is read again for every use, so that a change or a denial counts at once.
 */
export class ProjectMcp {
  readonly #options: ProjectMcpOptions;
  readonly #listing = new Set<string>();

  constructor(options: ProjectMcpOptions) {
    this.#options = options;
  }

  async read(projectId: string): Promise<ProjectMcpView> {
    const { file, exists, approval, digest, servers, problems } = await this.#load(projectId);
    return {
      file,
      exists,
      approval,
      digest,
      servers: servers.map((server) => this.#view(projectId, server)),
      problems: problems.slice(0, PROJECT_MCP_PROBLEMS_MAX).map((problem) => cutText(problem, MAX_PROBLEM)),
    };
  }

  /** Records what the person said to the file with that digest. */
  async decide(projectId: string, digest: string, approved: boolean): Promise<ProjectMcpDecision> {
    const { digest: current, root, servers } = await this.#load(projectId);
    if (digest !== current)
      throw new McpRefused(`${PROJECT_MCP_FILE} changed since it was shown. Look at it again, then decide.`);
    this.#options.settings.set(settingKey(projectId), { root, content: contentDigest(servers), approved });
    const test = async (server: ProjectServer) => [server.name, await this.#list(projectId, root, server)] as const;
    const tests = approved ? await mapConcurrent(servers, LISTED_AT_ONCE, test) : [];
    return { view: await this.read(projectId), tests: Object.fromEntries(tests) };
  }

  /** Lists the tools of a server now. */
  async test(projectId: string, name: string): Promise<McpTestResult> {
    const { approval, root, servers } = await this.#load(projectId);
    const server = servers.find((declared) => declared.name === name);
    if (!server) return { ok: false, error: `${PROJECT_MCP_FILE} has no server named ${name}.` };
    if (approval !== "approved")
      return { ok: false, error: `This project's ${PROJECT_MCP_FILE} servers are not approved, so none is started.` };
    return this.#list(projectId, root, server);
  }

  /** The tools that a server had when it was last asked. */
  async tools(projectId: string, name: string): Promise<readonly CachedTool[]> {
    const { servers } = await this.#load(projectId);
    const server = servers.find((declared) => declared.name === name);
    return server ? this.#toolsOf(projectId, server) : [];
  }

  /**
   * The servers that a run of the project can use. Those whose tools were not listed lately are asked for them, for later
   * runs: one that does not answer would hold up every run.
   */
  async runServers(projectId: string): Promise<RelayedServer[]> {
    const { approval, root, servers } = await this.#load(projectId);
    if (approval !== "approved") return [];
    for (const server of servers) {
      const { refreshedAt } = this.#options.store.catalog(catalogKey(projectId, server)) ?? {};
      const isFresh = refreshedAt !== undefined && Date.now() - Date.parse(refreshedAt) < LIST_MAX_AGE_MS;
      if (!isFresh) void this.#listOnce(projectId, root, server);
    }
    return servers
      .filter((server) => this.#toolsOf(projectId, server).length > 0)
      .map(({ key, name }) => ({ serverKey: key, displayName: name }));
  }

  /** The tools that runs may use of a server. */
  async relayList(projectId: string, key: string): Promise<readonly CachedTool[]> {
    const approved = await this.#approved(projectId, key);
    return approved ? this.#toolsOf(projectId, approved.server) : [];
  }

  /** Null for what runs may not use. */
  async relayCall(projectId: string, key: string, call: RelayedCall): Promise<McpToolResult | null> {
    const approved = await this.#approved(projectId, key);
    if (!approved || !this.#toolsOf(projectId, approved.server).some(({ name }) => name === call.tool)) return null;
    return this.#options.servers.call(this.#resolve(approved.root, approved.server), call);
  }

  async #approved(projectId: string, key: string): Promise<{ root: string; server: ProjectServer } | null> {
    const { approval, root, servers } = await this.#load(projectId);
    const server = servers.find((declared) => declared.key === key);
    return server && approval === "approved" ? { root, server } : null;
  }

  async #load(projectId: string): Promise<LoadedFile> {
    const root = await this.#options.root(projectId);
    const file = join(root, PROJECT_MCP_FILE);
    const text = await readText(file);
    const found = text === undefined ? UNREADABLE : parseProjectMcp(text ?? "{}");
    const digest = projectMcpDigest(found.servers);
    const decision = decisionSchema.safeParse(this.#options.settings.get(settingKey(projectId))).data;
    const isDecided =
      text !== undefined && decision?.root === root && decision.content === contentDigest(found.servers);
    const answer = decision?.approved ? "approved" : "denied";
    return { ...found, root, file, exists: text !== null, digest, approval: isDecided ? answer : "undecided" };
  }

  #view(projectId: string, server: ProjectServer): ProjectMcpView["servers"][number] {
    const { name, key, kind } = server;
    const catalog = this.#options.store.catalog(catalogKey(projectId, server));
    const isLocal = server.kind === "local";
    return {
      name,
      key,
      kind,
      ...(isLocal ? { command: server.command } : { url: server.url }),
      envNames: isLocal ? Object.keys(server.env) : [],
      headerNames: isLocal ? [] : Object.keys(server.headers),
      referredVariables: referredVariables(server),
      tools: catalog && { count: catalog.tools.length, refreshedAt: catalog.refreshedAt },
    };
  }

  #toolsOf(projectId: string, server: ProjectServer): readonly CachedTool[] {
    return this.#options.store.catalog(catalogKey(projectId, server))?.tools ?? [];
  }

  async #listOnce(projectId: string, root: string, server: ProjectServer): Promise<void> {
    const key = catalogKey(projectId, server);
    if (this.#listing.has(key)) return;
    this.#listing.add(key);
    await this.#list(projectId, root, server);
    this.#listing.delete(key);
  }

  /** Never fails. */
  async #list(projectId: string, root: string, server: ProjectServer): Promise<McpTestResult> {
    const { servers, store } = this.#options;
    try {
      const tools = await servers.list(this.#resolve(root, server));
      store.upsertCatalog(catalogKey(projectId, server), tools);
      return { ok: true, toolCount: tools.length };
    } catch (error) {
      return { ok: false, error: listingFailure(server.name, error) };
    }
  }

  async #resolve(root: string, declared: ProjectServer): Promise<McpServer> {
    const { env } = this.#options;
    const server = expandServer(declared, await this.#variablesFor(declared));
    if (server.kind === "local") {
      const environment = { ...stdioServerEnvironment(env), ...server.env };
      return { type: "local", command: server.command, cwd: root, environment, secrets: Object.values(server.env) };
    }
    const { headers } = server;
    const hasCredential = Object.keys(headers).length > 0;
    return { type: "remote", url: localRemoteMcpUrl(server.url, { hasCredential }), headers };
  }

  /** An application from the Dock has none of the variables that the person's shell sets. */
  async #variablesFor(server: ProjectServer): Promise<NodeJS.ProcessEnv> {
    const { env } = this.#options;
    const missing = referredVariables(server).filter((variable) => !env[variable]);
    return missing.length > 0 ? { ...env, ...(await readLoginShellVariables(missing, env)) } : env;
  }
}

const UNREADABLE: ProjectServers = { servers: [], problems: [`${PROJECT_MCP_FILE} could not be read.`] };

const settingKey = (projectId: string) => `mcp.project-servers:${projectId}`;

/** A server that is declared anew has tools of its own. */
const catalogKey = (projectId: string, server: ProjectServer) => `project:${projectId}:${serverDigest(server)}`;

/** Null when there is no such file, undefined when it can't be read. */
async function readText(file: string): Promise<string | null | undefined> {
  try {
    return readSmallFile(await realpath(file))?.toString();
  } catch (error) {
    return isMissing(error) ? null : undefined;
  }
}
