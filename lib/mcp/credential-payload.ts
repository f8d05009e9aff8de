import { z } from "zod";
import { mcpEnvironmentSchema, mcpHeadersSchema } from "#ipc/mcp.ts";
import { MCP_LIMITS } from "#shared/mcp/limits.ts";

const secret = z.string().max(MCP_LIMITS.secret);
const address = z.string().max(MCP_LIMITS.url);

const remote = z.strictObject({
  kind: z.literal("remote"),
  accessToken: secret.optional(),
  headers: mcpHeadersSchema.optional(),
  refreshToken: secret.optional(),
  /** In seconds since 1970. */
  expiresAt: z.int().optional(),
  tokenEndpoint: address.optional(),
  clientId: address.optional(),
  clientSecret: secret.optional(),
  redirectUri: address.optional(),
  /** The server that the person signed in to. */
  serverUrl: address.optional(),
});
const local = z.strictObject({
  kind: z.literal("local"),
  environment: mcpEnvironmentSchema,
});

/** The secret half of a connection. It is stored only as the text that main sealed. */
export const mcpCredentialPayloadSchema = z.discriminatedUnion("kind", [remote, local]);
export type McpCredentialPayload = z.infer<typeof mcpCredentialPayloadSchema>;
export type RemoteMcpCredential = z.infer<typeof remote>;
