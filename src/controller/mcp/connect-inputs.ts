/*
 * Describes what the controller accepts for connecting MCP servers, adding custom ones, and
 * starting or cancelling a sign-in. Credentials come as ciphertext, with plain facts beside them
 * that say what is inside. The objects are strict, so an unexpected key is refused and not
 * dropped.
 */
import { z } from "zod";
import { mcpTypeId } from "#ipc/mcp.ts";
import { MCP_CUSTOM_MESSAGES } from "#lib/mcp/custom-types.ts";
import { MCP_ENV_NAME, MCP_HEADER_NAME, MCP_LIMITS } from "#shared/mcp/limits.ts";
import { mcpCiphertext } from "../storage/mcp.ts";

// Main has sealed the values: only their names arrive here.
const headerNames = z.array(z.string().max(200).regex(MCP_HEADER_NAME)).max(50);
const envNames = z.array(z.string().max(MCP_LIMITS.envName).regex(MCP_ENV_NAME)).max(100);

/**
 * Trimming comes before the length check, so a name of spaces alone counts as missing.
 */
const named = z.strictObject({
  name: z.string().trim().min(1, MCP_CUSTOM_MESSAGES.noName).max(MCP_LIMITS.name),
  description: z.string().trim().max(MCP_LIMITS.description).optional(),
});
const customRemote = named.extend({
  mcpServerUrl: z.string().trim().min(1, MCP_CUSTOM_MESSAGES.noServerUrl).max(MCP_LIMITS.url),
});
/**
 * A process argument cannot contain a null character, so such a part is refused here and not when
 * the command is started.
 */
const commandPart = z
  .string()
  .trim()
  .min(1)
  .max(MCP_LIMITS.commandPart)
  .refine((part) => !part.includes("\0"), MCP_CUSTOM_MESSAGES.nullByte);

export const connectMcpInput = z.strictObject({
  typeId: mcpTypeId,
  authMethod: z.enum(["manual_bearer", "manual_env"]),
  ciphertext: mcpCiphertext,
  facts: z.strictObject({
    kind: z.enum(["remote", "local"]),
    hasToken: z.boolean(),
    headerNames,
    envNames,
  }),
});

/**
 * The kind selects the branch, so a remote server cannot bring a command, nor a local one a URL.
 */
export const createCustomMcpInput = z.discriminatedUnion("kind", [
  customRemote.extend({
    kind: z.literal("remote"),
    ciphertext: mcpCiphertext,
    facts: z.strictObject({
      hasToken: z.boolean(),
      headerNames,
    }),
  }),
  named.extend({
    kind: z.literal("local"),
    command: z.array(commandPart).min(1).max(MCP_LIMITS.commandParts),
    ciphertext: mcpCiphertext,
    envNames,
  }),
]);

const typeId = z.string().min(1).max(MCP_LIMITS.typeId);

/** To sign in to a known server, or to one that is added with that. */
export const startMcpOAuthInput = z.union([
  z.strictObject({
    typeId,
    instanceUrl: z.string().trim().max(MCP_LIMITS.url).optional(),
  }),
  z.strictObject({ custom: customRemote }),
]);
/**
 * The type after parsing, with the texts already trimmed.
 */
export type McpSignInInput = z.output<typeof startMcpOAuthInput>;

/**
 * A custom server that is still being added has no type id yet, so true stands in its place.
 */
export const cancelMcpOAuthInput = z.union([z.strictObject({ typeId }), z.strictObject({ custom: z.literal(true) })]);
export type McpSignInTarget = z.output<typeof cancelMcpOAuthInput>;
