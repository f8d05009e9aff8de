/**
 * Supplies the SQL for tables of MCP connections, their types and tool lists, and API credentials.
 * The constants are plain strings, so nothing happens until a caller executes them. IF NOT EXISTS
 * makes a repeated run harmless but also leaves an existing table's columns as they are.
 */
export const mcpCustomTypes = `
  CREATE TABLE IF NOT EXISTS mcp_custom_types (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    connection_type TEXT NOT NULL CHECK(connection_type IN ('remote','local')),
    server_url TEXT,
    command_json TEXT CHECK(command_json IS NULL OR json_valid(command_json)),
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * type_id has no foreign key, so a connection may name a type that has no row in mcp_custom_types.
 * A ciphertext is required in all three statuses, 'disabled' and 'error' included.
 */
export const mcpConnections = `
  CREATE TABLE IF NOT EXISTS mcp_connections (
    id TEXT PRIMARY KEY,
    type_id TEXT NOT NULL,
    status TEXT NOT NULL CHECK(status IN ('connected','disabled','error')),
    auth_method TEXT NOT NULL CHECK(auth_method IN ('manual_bearer','manual_env','mcp_oauth')),
    ciphertext BLOB NOT NULL,
    last_error TEXT,
    header_names_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(header_names_json)),
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS mcp_connections_by_type ON mcp_connections(type_id, created_at DESC);
`;

/**
 * The type is the whole key, so a refresh has to replace the row, not add one.
 */
export const mcpToolCatalog = `
  CREATE TABLE IF NOT EXISTS mcp_tool_catalog (
    type_id TEXT PRIMARY KEY,
    tools_json TEXT NOT NULL CHECK(json_valid(tools_json)),
    refreshed_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * With one permitted kind, the UNIQUE rule comes down to one credential per engine and provider,
 * whatever its label.
 */
export const apiCredentials = `
  CREATE TABLE IF NOT EXISTS api_credentials (
    id TEXT PRIMARY KEY,
    engine TEXT NOT NULL,
    provider TEXT NOT NULL,
    kind TEXT NOT NULL DEFAULT 'api-key' CHECK(kind IN ('api-key')),
    label TEXT NOT NULL,
    base_url TEXT,
    ciphertext TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE(engine, provider, kind)
  ) STRICT;
`;
