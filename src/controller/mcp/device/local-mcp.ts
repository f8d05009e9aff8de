import type { LocalMcpOverview, LocalMcpType, McpConnectResult, McpTestResult } from "#ipc/mcp.ts";
import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import type { McpServer } from "#lib/mcp/clients/server.ts";
import { NotServed } from "#lib/mcp/clients/server.ts";
import type { McpToolResult } from "#lib/mcp/clients/server-client.ts";
import {
  checkMcpConnect,
  localRemoteMcpUrl,
  remoteMcpPayloadHasCredential,
  remoteMcpServerUrl,
} from "#lib/mcp/connect-rules.ts";
import type { McpCredentialPayload } from "#lib/mcp/credential-payload.ts";
import { customView } from "#lib/mcp/custom-types.ts";
import { getDefaultMcpIntegrationTypes, localPreset } from "#lib/mcp/presets.ts";
import type { RelayedServer } from "#lib/mcp/relay-config.ts";
import { McpRefused } from "#shared/mcp/refused.ts";
import type { McpConnection, McpStore } from "../../storage/mcp.ts";
import { listingFailure } from "../listing-failure.ts";
import type { RelayedCall, ServerTools } from "../server-tools.ts";
import { stdioServerEnvironment } from "../stdio-environment.ts";
import type { McpCredentialsOptions } from "./credentials.ts";
import { McpCredentials, needsReconnect } from "./credentials.ts";
import type { DeviceMcp } from "./device-mcp.ts";
import { ServerOutput } from "./server-output.ts";

const CATALOG_MAX_AGE_MS = 24 * 60 * 60 * 1_000;
/** A reply to the window holds no more. */
const MAX_CONNECTIONS = 2_000;
const NOT_ACTIVE = "That MCP connection is not active.";

/** What a request to connect says of its credential, which main has sealed. */
export type ConnectFacts = {
  kind: "local" | "remote";
  hasToken: boolean;
  headerNames: readonly string[];
  envNames: readonly string[];
};

type LocalMcpOptions = McpCredentialsOptions & {
  servers: ServerTools;
  /** The person's environment, of which local servers get a little. */
  env: NodeJS.ProcessEnv;
};

/** The outside MCP servers that the person connected on this device. */
export class LocalMcp implements DeviceMcp {
  readonly store: McpStore;
  readonly #credentials: McpCredentials;
  readonly #options: LocalMcpOptions;

  constructor(options: LocalMcpOptions) {
    this.store = options.store;
    this.#credentials = new McpCredentials(options);
    this.#options = options;
  }

  /** Those of the catalog, then those that the person added. */
  types(): LocalMcpType[] {
    const presets = getDefaultMcpIntegrationTypes().filter(({ enabled }) => enabled);
    return [...presets.map(localPreset), ...this.store.customTypes().map(customView)];
  }

  type(id: string): LocalMcpType | null {
    return this.types().find((type) => type.id === id) ?? null;
  }

  overview(): LocalMcpOverview {
    const types = this.types();
    const tools = new Map(types.map(({ id }) => [id, this.#toolSummary(id)]));
    const known = this.store.connections().filter(({ typeId }) => tools.has(typeId));
    return {
      types,
      connections: known.slice(0, MAX_CONNECTIONS).map((connection) => ({
        ...connection,
        tools: tools.get(connection.typeId) ?? null,
      })),
    };
  }

  /** Refuses what cannot be connected, before anything is stored. */
  checkConnect(typeId: string, { kind, hasToken, headerNames, envNames }: ConnectFacts): void {
    const type = this.type(typeId);
    if (!type) throw new McpRefused("MCP integration type not found.");
    if (type.unavailableReason) throw new McpRefused(type.unavailableReason);
    if (kind !== type.mcpConnectionType)
      throw new McpRefused(`${type.name} is a ${kind === "local" ? "remote server" : "local command"}.`);
    const problem = checkMcpConnect(type, { hasToken, hasCredential: hasToken || headerNames.length > 0, envNames });
    if (problem) throw problem;
  }

  seal(payload: McpCredentialPayload): ReturnType<McpCredentials["seal"]> {
    return this.#credentials.seal(payload);
  }

  /** Ends once no sign-in can be lost any more. */
  close(): Promise<void> {
    return this.#credentials.close();
  }

  async connectResult(connectionId: string): Promise<McpConnectResult> {
    const test = await this.test(connectionId);
    const connection = this.overview().connections.find(({ id }) => id === connectionId);
    if (!connection) throw new McpRefused("That MCP connection is not available.");
    return { connection, test };
  }

  /**
   * `recordFailure` false leaves a connection that worked before as it was. `showOutput` tells the person also what a
   * server on this computer wrote before it failed, which nobody else gets.
   */
  async test(connectionId: string, { recordFailure = true, showOutput = false } = {}): Promise<McpTestResult> {
    const { servers, store } = this.#options;
    const connection = store.connection(connectionId);
    const type = connection && this.type(connection.typeId);
    if (!type || connection.status === "disabled") return { ok: false, error: NOT_ACTIVE };
    const output = showOutput ? new ServerOutput() : undefined;
    try {
      const tools = await this.#signedIn(connection, type, (server) => servers.list(server), output);
      store.upsertCatalog(type.id, tools);
      if (this.#credentials.isUnsaved(connectionId)) {
        const unsaved = `Tarnwick renewed ${type.name}'s sign-in but could not save it.`;
        return { ok: false, error: store.connection(connectionId)?.lastError ?? unsaved };
      }
      store.markConnected(connectionId);
      return { ok: true, toolCount: tools.length };
    } catch (error) {
      const message = listingFailure(type.name, error);
      if (recordFailure && !servers.isClosed && !needsReconnect(store.connection(connectionId)?.lastError))
        store.markError(connectionId, message);
      const written = output?.lastLines();
      return { ok: false, error: message, ...(written && { output: written }) };
    }
  }

  /** Lists the tools of connected servers again, one after another, where they were last listed long ago. */
  async refreshStaleCatalogs(): Promise<void> {
    for (const { connection, type } of this.#usable()) {
      const { refreshedAt } = this.store.catalog(type.id) ?? {};
      if (refreshedAt && Date.now() - Date.parse(refreshedAt) < CATALOG_MAX_AGE_MS) continue;
      await this.test(connection.id, { recordFailure: false });
    }
  }

  /** The servers that runs can use. None is asked for that. */
  runServers(): RelayedServer[] {
    return this.#usable()
      .filter(({ type }) => this.tools(type.id).length > 0)
      .map(({ type: { id, name } }) => ({ serverKey: id, displayName: name }));
  }

  /** The tools that a server had when it was last asked. */
  tools(typeId: string): readonly CachedTool[] {
    return this.store.catalog(typeId)?.tools ?? [];
  }

  /** The tools that runs may use of a server; none for one that is not connected. */
  relayList(serverKey: string): readonly CachedTool[] {
    return this.#usable().some(({ type }) => type.id === serverKey) ? this.tools(serverKey) : [];
  }

  /** Null for what runs may not use. */
  async relayCall(serverKey: string, call: RelayedCall): Promise<McpToolResult | null> {
    const used = this.#usable().find(({ type }) => type.id === serverKey);
    if (!used || !this.tools(serverKey).some(({ name }) => name === call.tool)) return null;
    const { connection, type } = used;
    try {
      return await this.#signedIn(connection, type, (server) => this.#options.servers.call(server, call));
    } catch (error) {
      if (isSignInRefused(error)) this.store.markError(connection.id, error.message);
      throw error;
    }
  }

  /** Its provider may have ended a token early: a server that refuses it is asked once more with a new one. */
  async #signedIn<Result>(
    connection: McpConnection,
    type: LocalMcpType,
    ask: (server: Promise<McpServer>) => Promise<Result>,
    output?: ServerOutput,
  ): Promise<Result> {
    const server = this.#resolve(connection, type, output);
    try {
      return await ask(server);
    } catch (error) {
      const asked = isSignInRefused(error) ? await server : null;
      const token = asked?.type === "remote" ? asked.accessToken : undefined;
      if (!token || !(await this.#credentials.replace(connection.id, type.name, token))) throw error;
      return ask(this.#resolve(connection, type));
    }
  }

  /** The connections that work, the newest first, each with its server. */
  #usable(): { connection: McpConnection; type: LocalMcpType }[] {
    const types = this.types().filter(({ unavailableReason }) => !unavailableReason);
    return this.store.connections().flatMap((connection) => {
      const type = types.find(({ id }) => id === connection.typeId);
      return type && connection.status === "connected" ? [{ connection, type }] : [];
    });
  }

  #toolSummary(typeId: string) {
    const catalog = this.store.catalog(typeId);
    return catalog && { count: catalog.tools.length, refreshedAt: catalog.refreshedAt };
  }

  /** The server with its credential, for this one use. */
  async #resolve({ id }: McpConnection, type: LocalMcpType, output?: ServerOutput): Promise<McpServer> {
    const payload = await this.#credentials.open(id, type.name);
    if (type.mcpConnectionType === "local") {
      if (payload.kind !== "local" || !type.mcpCommand)
        throw new McpRefused("Local MCP integration is missing its command or credential payload.");
      const { command, environment } = type.mcpCommand;
      const secrets = Object.values(payload.environment);
      return {
        type: "local",
        command,
        environment: { ...stdioServerEnvironment(this.#options.env), ...environment, ...payload.environment },
        secrets,
        ...(output && { hear: (text) => output.add(text, secrets) }),
      };
    }
    const url = remoteMcpServerUrl(type, payload);
    if (payload.kind !== "remote" || !url)
      throw new McpRefused("Remote MCP integration is missing its server URL or credential payload.");
    return {
      type: "remote",
      url: localRemoteMcpUrl(url, { hasCredential: remoteMcpPayloadHasCredential(payload) }),
      accessToken: payload.accessToken,
      headers: payload.headers,
    };
  }
}

/** A 403 may be about one tool alone. */
function isSignInRefused(error: unknown): error is NotServed {
  return error instanceof NotServed && error.status === 401;
}
