import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { MCP_ENV_NAME, MCP_HEADER_NAME, MCP_LIMITS } from "#shared/mcp/limits.ts";
import { noRequest, operation } from "./envelope.ts";

export const HEADER_NAME_MAX = 200;
export const MCP_HEADERS_MAX = 50;
export const MCP_ENVIRONMENT_MAX = 100;
/** Whoever gives a project's servers cuts them to these, or the whole reply would fail. */
export const PROJECT_SERVERS_MAX = 200;
export const PROJECT_MCP_PROBLEMS_MAX = 200;
export const MCP_OUTPUT_MAX = 4_000;

const count = z.int().min(0);
const secret = z.string().max(MCP_LIMITS.secret);

/** Names a server of the catalog, or one that the person added. */
export const mcpTypeId = z
  .string()
  .max(MCP_LIMITS.typeId)
  .regex(/^[a-z0-9][a-z0-9-]*$/);

export const mcpEnvironmentSchema = z
  .record(z.string().max(MCP_LIMITS.envName).regex(MCP_ENV_NAME), secret)
  .refine((environment) => Object.keys(environment).length <= MCP_ENVIRONMENT_MAX, "Too many environment variables.");

export const mcpHeadersSchema = z
  .record(z.string().max(HEADER_NAME_MAX).regex(MCP_HEADER_NAME), secret)
  .refine((headers) => Object.keys(headers).length <= MCP_HEADERS_MAX, "Too many headers.");

const headerNames = z.array(z.string().max(HEADER_NAME_MAX)).max(MCP_HEADERS_MAX);
const command = z.array(z.string().max(MCP_LIMITS.commandPart)).max(MCP_LIMITS.commandParts);
/** What a server offered when it was last asked; null before the first time. */
const tools = z.strictObject({ count, refreshedAt: z.string() }).nullable();

export const localMcpTypeSchema = z.strictObject({
  id: z.string().min(1).max(MCP_LIMITS.typeId),
  name: z.string().max(200),
  description: z.string().max(1_000),
  mcpConnectionType: z.enum(["remote", "local"]),
  mcpServerUrl: z.string().max(MCP_LIMITS.url).nullable(),
  mcpCommand: z
    .strictObject({
      command,
      /** The variables that it needs. Their secret values are never in here. */
      environment: z.record(z.string(), z.string()).optional(),
    })
    .nullable(),
  icon: z.string().max(200).optional(),
  groupName: z.string().max(200).nullable().optional(),
  remoteAuth: z.enum(["oauth", "bearer"]).optional(),
  /** The server's path on the person's own instance of the service. */
  remoteInstancePath: z.string().max(500).optional(),
  /** The person added it. */
  custom: z.boolean(),
  /** Why this Mac cannot use it. */
  unavailableReason: z.string().max(500).nullable(),
});
export type LocalMcpType = z.infer<typeof localMcpTypeSchema>;

export const localMcpConnectionSchema = z.strictObject({
  id: uuidSchema,
  typeId: z.string().min(1).max(MCP_LIMITS.typeId),
  status: z.enum(["connected", "disabled", "error"]),
  authMethod: z.enum(["manual_bearer", "manual_env", "mcp_oauth"]),
  lastError: z.string().max(1_000).nullable(),
  headerNames,
  createdAt: z.string(),
  updatedAt: z.string(),
  tools,
});
export type LocalMcpConnection = z.infer<typeof localMcpConnectionSchema>;

export const localMcpOverviewSchema = z.strictObject({
  types: z.array(localMcpTypeSchema).max(500),
  connections: z.array(localMcpConnectionSchema).max(2_000),
});
export type LocalMcpOverview = z.infer<typeof localMcpOverviewSchema>;

export const mcpTestResultSchema = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), toolCount: count }),
  z.strictObject({
    ok: z.literal(false),
    error: z.string().max(1_100),
    /** What a server on this computer wrote before. It may hold secrets: it is for the person alone. */
    output: z.string().max(MCP_OUTPUT_MAX).optional(),
  }),
]);
export type McpTestResult = z.infer<typeof mcpTestResultSchema>;

/** A stored connection, and how its first test went. */
export const mcpConnectResultSchema = z.strictObject({
  connection: localMcpConnectionSchema,
  test: mcpTestResultSchema,
});
export type McpConnectResult = z.infer<typeof mcpConnectResultSchema>;

const envNames = z.array(z.string().max(MCP_LIMITS.envName)).max(MCP_ENVIRONMENT_MAX);
const projectMcpDigestSchema = z.string().regex(/^[0-9a-f]{16}$/);

/** The servers that a project declares in a file of its own. */
export const projectMcpViewSchema = z.strictObject({
  file: z.string().max(4_096),
  exists: z.boolean(),
  approval: z.enum(["approved", "denied", "undecided"]),
  /** The content that the approval is about. */
  digest: projectMcpDigestSchema,
  servers: z
    .array(
      z.strictObject({
        name: z.string().max(MCP_LIMITS.name),
        key: z.string().max(100),
        kind: z.enum(["local", "remote"]),
        command: command.optional(),
        url: z.string().max(MCP_LIMITS.url).optional(),
        envNames,
        headerNames,
        /** Variables of the person's environment whose values the server is given, under whatever name. */
        referredVariables: envNames,
        tools,
      }),
    )
    .max(PROJECT_SERVERS_MAX),
  problems: z.array(z.string().max(1_000)).max(PROJECT_MCP_PROBLEMS_MAX),
});
export type ProjectMcpView = z.infer<typeof projectMcpViewSchema>;

export const projectMcpDecisionSchema = z.strictObject({
  view: projectMcpViewSchema,
  /** By the servers' names. */
  tests: z.record(z.string(), mcpTestResultSchema),
});
export type ProjectMcpDecision = z.infer<typeof projectMcpDecisionSchema>;

const customServer = z.strictObject({
  name: z.string().trim().min(1).max(MCP_LIMITS.name),
  description: z.string().trim().max(MCP_LIMITS.description).optional(),
});
const customRemoteServer = customServer.extend({ mcpServerUrl: z.string().trim().min(1).max(MCP_LIMITS.url) });
const remoteCredentials = { accessToken: secret.optional(), headers: mcpHeadersSchema.optional() };
const localCredentials = { environment: mcpEnvironmentSchema.optional() };
const connection = z.strictObject({ id: uuidSchema });
const project = z.strictObject({ projectId: uuidSchema });

export const mcp = {
  "mcp.list": operation(noRequest, localMcpOverviewSchema),
  "mcp.connect": operation(
    z.strictObject({ typeId: mcpTypeId, ...remoteCredentials, ...localCredentials }),
    mcpConnectResultSchema,
  ),
  "mcp.createCustom": operation(
    z.discriminatedUnion("kind", [
      customRemoteServer.extend({ kind: z.literal("remote"), ...remoteCredentials }),
      customServer.extend({
        kind: z.literal("local"),
        command: z.array(z.string().trim().min(1).max(MCP_LIMITS.commandPart)).min(1).max(MCP_LIMITS.commandParts),
        ...localCredentials,
      }),
    ]),
    mcpConnectResultSchema,
  ),
  "mcp.disconnect": operation(connection, z.strictObject({ disconnected: z.boolean() })),
  "mcp.test": operation(connection, mcpTestResultSchema),
  /** Answers once the person has signed in with the browser, which may take minutes. */
  "mcp.authorize": operation(
    z.strictObject({ typeId: mcpTypeId, instanceUrl: z.string().trim().max(MCP_LIMITS.url).optional() }),
    mcpConnectResultSchema,
  ),
  /** Ends the sign-ins that wait for the browser. */
  "mcp.cancelAuthorize": operation(
    z.union([z.strictObject({ typeId: mcpTypeId }), z.strictObject({ custom: z.literal(true) })]),
    z.strictObject({ cancelled: count }),
  ),
  /** The server is added when the sign-in has succeeded. */
  "mcp.authorizeCustom": operation(customRemoteServer, mcpConnectResultSchema),
  /** Removes a server that the person added, with its credentials. */
  "mcp.removeCustom": operation(z.strictObject({ typeId: mcpTypeId }), z.strictObject({ removed: z.boolean() })),
  "projects.mcp.get": operation(project, projectMcpViewSchema),
  /** Refused when the file has changed since it was shown. */
  "projects.mcp.decide": operation(
    project.extend({ digest: projectMcpDigestSchema, approved: z.boolean() }),
    projectMcpDecisionSchema,
  ),
};
