import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { LocalMcpConnection } from "#ipc/mcp.ts";
import { localMcpConnectionSchema, mcpTypeId } from "#ipc/mcp.ts";
import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import { cachedToolSchema } from "#lib/mcp/clients/cached-tool.ts";
import { customMcpTypeId } from "#lib/mcp/custom-types.ts";
import { cutText } from "#shared/cut-text.ts";
import type { CustomMcpType } from "#shared/mcp/integration-type.ts";
import { MCP_LIMITS } from "#shared/mcp/limits.ts";
import { checked } from "../base/checked.ts";
import type { Database } from "./database.ts";

const MCP_CUSTOM_LIMIT = 100;
const MAX_ERROR = 1_000;

export const mcpCiphertext = z
  .string()
  .max(MCP_LIMITS.ciphertext)
  .regex(/^[A-Za-z0-9+/]+={0,2}$/);

const connectionInput = z.object({
  typeId: mcpTypeId,
  authMethod: localMcpConnectionSchema.shape.authMethod,
  ciphertext: mcpCiphertext,
  headerNames: localMcpConnectionSchema.shape.headerNames.default([]),
});
/** A new connection. Main has sealed its credential, and only the names of its headers are known here. */
export type McpConnectionInput = z.input<typeof connectionInput>;

/** A connection as it is stored, without its credential. */
export type McpConnection = Omit<LocalMcpConnection, "tools">;

export type McpCatalog = { tools: CachedTool[]; refreshedAt: string };

/** Whether its credential may be used. There is at most one such connection of a type. */
const IS_ACTIVE = "status IN ('connected', 'error')";
const CONNECTION = `id, type_id AS typeId, status, auth_method AS authMethod, last_error AS lastError,
  header_names_json AS headerNames, created_at AS createdAt, updated_at AS updatedAt`;
const NEWEST_FIRST = "ORDER BY created_at DESC, rowid DESC";

/** The outside MCP servers of this device: those that the person added, the connections, and the tools last listed. */
export class McpStore {
  readonly #database: Pick<Database, "atomically" | "sqlite">;

  constructor(database: Pick<Database, "atomically" | "sqlite">) {
    this.#database = database;
  }

  customTypes(): CustomMcpType[] {
    return this.#prepare(
      `SELECT id, name, description, connection_type AS mcpConnectionType, server_url AS mcpServerUrl,
         command_json AS mcpCommand, created_at AS createdAt
       FROM mcp_custom_types ORDER BY created_at, id`,
    )
      .all()
      .map(
        (row) => ({ ...row, mcpCommand: JSON.parse((row["mcpCommand"] as string | null) ?? "null") }) as CustomMcpType,
      );
  }

  /** All that there ever were, the newest first. */
  connections(): McpConnection[] {
    return this.#prepare(`SELECT ${CONNECTION} FROM mcp_connections ${NEWEST_FIRST}`).all().map(connectionOf);
  }

  connection(id: string): McpConnection | null {
    const row = this.#prepare(`SELECT ${CONNECTION} FROM mcp_connections WHERE id = ?`).get(id);
    return row ? connectionOf(row) : null;
  }

  activeConnection(typeId: string): McpConnection | null {
    const row = this.#prepare(
      `SELECT ${CONNECTION} FROM mcp_connections WHERE type_id = ? AND ${IS_ACTIVE} ${NEWEST_FIRST} LIMIT 1`,
    ).get(typeId);
    return row ? connectionOf(row) : null;
  }

  /** Adds a server together with its first connection. */
  createCustom({
    type,
    ...connection
  }: Omit<McpConnectionInput, "typeId"> & { type: Omit<CustomMcpType, "createdAt" | "id"> }): {
    type: CustomMcpType;
    connection: McpConnection;
  } {
    return this.#database.atomically(() => {
      const { count } = this.#prepare("SELECT count(*) AS count FROM mcp_custom_types").get() as { count: number };
      if (count >= MCP_CUSTOM_LIMIT) throw new Error(`You can add up to ${MCP_CUSTOM_LIMIT} custom MCP servers.`);
      const added = { ...type, id: customMcpTypeId(type.name), createdAt: new Date().toISOString() };
      this.#prepare(
        `INSERT INTO mcp_custom_types (id, name, description, connection_type, server_url, command_json, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        added.id,
        added.name,
        added.description,
        added.mcpConnectionType,
        added.mcpServerUrl,
        added.mcpCommand && JSON.stringify(added.mcpCommand),
        added.createdAt,
      );
      return { type: added, connection: this.store({ ...connection, typeId: added.id }) };
    });
  }

  /** Stores a connection, which takes the place of the type's earlier one. It counts as connected until it is tried. */
  store(input: McpConnectionInput): McpConnection {
    const { typeId, authMethod, ciphertext, headerNames } = checked(connectionInput, input);
    const id = randomUUID();
    const now = new Date().toISOString();
    return this.#database.atomically(() => {
      this.#prepare(
        `UPDATE mcp_connections SET status = 'disabled', updated_at = ? WHERE type_id = ? AND ${IS_ACTIVE}`,
      ).run(now, typeId);
      this.#prepare(
        `INSERT INTO mcp_connections
           (id, type_id, status, auth_method, ciphertext, header_names_json, created_at, updated_at)
         VALUES (?, ?, 'connected', ?, ?, ?, ?, ?)`,
      ).run(id, typeId, authMethod, Buffer.from(ciphertext, "base64"), JSON.stringify(headerNames), now, now);
      return this.connection(id)!;
    });
  }

  /** Tells whether it was active. */
  disconnect(id: string): boolean {
    return this.#change(id, "status = 'disabled'");
  }

  /** Removes a server that the person added, with all that is known of it. Tells whether there was one. */
  removeCustom(typeId: string): boolean {
    return this.#database.atomically(() => {
      if (this.#prepare("DELETE FROM mcp_custom_types WHERE id = ?").run(typeId).changes === 0) return false;
      this.#prepare("DELETE FROM mcp_connections WHERE type_id = ?").run(typeId);
      this.#prepare("DELETE FROM mcp_tool_catalog WHERE type_id = ?").run(typeId);
      return true;
    });
  }

  /** Keeps a renewed credential. False for a connection that is not active any more. */
  replaceCiphertext(id: string, ciphertext: string): boolean {
    return this.#change(id, "ciphertext = ?", Buffer.from(checked(mcpCiphertext, ciphertext), "base64"));
  }

  markError(id: string, message: string): void {
    this.#change(id, "status = 'error', last_error = ?", cutText(message, MAX_ERROR));
  }

  markConnected(id: string): void {
    this.#change(id, "status = 'connected', last_error = NULL");
  }

  /** The sealed credential, which only main can open. */
  ciphertext(id: string): string {
    const row = this.#prepare(`SELECT ciphertext FROM mcp_connections WHERE id = ? AND ${IS_ACTIVE}`).get(id);
    if (!row) throw new Error("That MCP connection is not active.");
    return Buffer.from(row["ciphertext"] as Uint8Array).toString("base64");
  }

  /** The tools that a server had when it was last asked; null before the first time. */
  catalog(key: string): McpCatalog | null {
    const row = this.#prepare(
      "SELECT tools_json AS tools, refreshed_at AS refreshedAt FROM mcp_tool_catalog WHERE type_id = ?",
    ).get(key) as { tools: string; refreshedAt: string } | undefined;
    return row ? { ...row, tools: z.array(cachedToolSchema).catch([]).parse(JSON.parse(row.tools)) } : null;
  }

  upsertCatalog(key: string, tools: readonly CachedTool[]): void {
    this.#prepare(
      `INSERT INTO mcp_tool_catalog (type_id, tools_json, refreshed_at) VALUES (?, ?, ?)
       ON CONFLICT (type_id) DO UPDATE SET tools_json = excluded.tools_json, refreshed_at = excluded.refreshed_at`,
    ).run(key, JSON.stringify(tools), new Date().toISOString());
  }

  #prepare(statement: string) {
    return this.#database.sqlite.prepare(statement);
  }

  /** Changes an active connection. Tells whether it was one. */
  #change(id: string, change: string, ...values: (string | Uint8Array)[]): boolean {
    const { changes } = this.#prepare(
      `UPDATE mcp_connections SET ${change}, updated_at = ? WHERE id = ? AND ${IS_ACTIVE}`,
    ).run(...values, new Date().toISOString(), id);
    return changes === 1;
  }
}

function connectionOf(row: Record<string, unknown>): McpConnection {
  return { ...row, headerNames: JSON.parse(row["headerNames"] as string) } as McpConnection;
}
