/*
 * Answers requests about MCP servers, both those of the installation and those that a project
 * brings. Connecting takes three steps: the input is checked, the connection is stored with its
 * ciphertext, and the result is then read by the stored id. A custom server is first brought into
 * the form that the store takes. Sign-ins are started, awaited and cancelled by flow, apart from
 * the stored connections.
 */
import { z } from "zod";
import { mcpTypeId, mcp as requests } from "#ipc/mcp.ts";
import { localRemoteMcpUrl } from "#lib/mcp/connect-rules.ts";
import { customMcpCommand, customMcpDescription } from "#lib/mcp/custom-types.ts";
import { cutText } from "#shared/cut-text.ts";
import { uuidSchema } from "#shared/ids.ts";
import { McpRefused } from "#shared/mcp/refused.ts";
import type { Controller } from "../facade/controller.ts";
import {
  cancelMcpOAuthInput,
  connectMcpInput,
  createCustomMcpInput,
  startMcpOAuthInput,
} from "../mcp/connect-inputs.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput, storeEntry } from "./entry.ts";

/**
 * Applies to each tool's description in the mcpTools answer. A tool with an empty description, or
 * none, gets no such key at all.
 */
const MAX_DESCRIPTION = 500;

const connection = z.strictObject({ id: uuidSchema });
const project = z.strictObject({ projectId: uuidSchema });
/**
 * It stays strict when extended. In mcpTools, input that mixes a typeId with a projectId therefore
 * fits neither side of the union and is refused.
 */
const projectServer = project.extend({ name: z.string().min(1).max(200) });

/** Credentials arrive sealed by main and leave so: what is read here as a ciphertext goes to main alone. */
export const mcpOperations = {
  mcpOverview: storeEntry(noInput, ({ mcp }) => mcp.overview()),
  connectMcp: storeEntry(connectMcpInput, ({ mcp }, { facts, ...connection }) => {
    // The check comes before the store, so a refusal here leaves no connection behind.
    mcp.checkConnect(connection.typeId, facts);
    // Of the facts, only the header names are kept; the rest served the check.
    const { id } = mcp.store.store({ ...connection, headerNames: facts.headerNames });
    return mcp.connectResult(id);
  }),
  createCustomMcp: storeEntry(createCustomMcpInput, ({ mcp }, input) => {
    // The argument is built first, so a URL or command that customServer refuses never reaches the
    // store.
    const { connection } = mcp.store.createCustom(customServer(input));
    return mcp.connectResult(connection.id);
  }),
  disconnectMcp: storeEntry(connection, ({ mcp }, { id }) => ({ disconnected: mcp.store.disconnect(id) })),
  testMcp: storeEntry(connection, ({ mcp }, { id }) => mcp.test(id, { showOutput: true })),
  removeCustomMcp: storeEntry(z.strictObject({ typeId: mcpTypeId }), ({ mcp }, { typeId }) => {
    // Only a known type that is not custom is refused here. For an unknown typeId the left side is
    // undefined, not false, and the call goes on to the store.
    if (mcp.type(typeId)?.custom === false) throw new McpRefused("That server comes with Tarn; disconnect it instead.");
    return { removed: mcp.store.removeCustom(typeId) };
  }),
  getMcpCredentialCiphertext: storeEntry(connection, ({ mcp }, { id }) => ({ ciphertext: mcp.store.ciphertext(id) })),

  startMcpOAuth: storeEntry(startMcpOAuthInput, ({ mcpSignIns }, input) => mcpSignIns.start(input)),
  // It waits for the person, which must not hold up a close.
  awaitMcpOAuth: entry(z.strictObject({ flowId: uuidSchema }), ({ isClosing, mcpSignIns }, { flowId }) => {
    // This is looked at once, before the wait begins. It throws a plain Error, which failureReply
    // does not count as a sure rejection.
    if (isClosing) throw new Error("The local controller is closing.");
    return mcpSignIns.wait(flowId);
  }),
  cancelMcpOAuth: storeEntry(cancelMcpOAuthInput, ({ mcpSignIns }, target) => ({
    cancelled: mcpSignIns.cancel(target),
  })),

  projectMcpServers: storeEntry(project, ({ projectMcp }, { projectId }) => projectMcp.read(projectId)),
  decideProjectMcp: storeEntry(
    requests["projects.mcp.decide"].request,
    ({ projectMcp }, { projectId, digest, approved }) => projectMcp.decide(projectId, digest, approved),
  ),
  testProjectMcp: storeEntry(projectServer, ({ projectMcp }, { projectId, name }) => projectMcp.test(projectId, name)),
  mcpTools: storeEntry(z.union([z.strictObject({ typeId: mcpTypeId }), projectServer]), async (controller, server) =>
    (await cachedTools(controller, server)).map(({ name, description }) => ({
      name,
      ...(description && { description: cutText(description, MAX_DESCRIPTION) }),
    })),
  ),
} satisfies OperationEntries;

/**
 * Brings the two kinds of custom server into one form. Exactly one of mcpServerUrl and mcpCommand
 * is set and the other is null, while the ciphertext passes through unread.
 */
function customServer({ name, description, ciphertext, ...server }: z.output<typeof createCustomMcpInput>) {
  const type = { name, description: customMcpDescription(name, description), mcpConnectionType: server.kind };
  if (server.kind === "local") {
    const mcpCommand = customMcpCommand(server.command, server.envNames);
    return { type: { ...type, mcpServerUrl: null, mcpCommand }, authMethod: "manual_env" as const, ciphertext };
  }
  const { hasToken, headerNames } = server.facts;
  const hasCredential = hasToken || headerNames.length > 0;
  const mcpServerUrl = localRemoteMcpUrl(server.mcpServerUrl, { hasCredential });
  // The method is the same whether the credential is a token, headers or nothing.
  return {
    type: { ...type, mcpServerUrl, mcpCommand: null },
    authMethod: "manual_bearer" as const,
    ciphertext,
    headerNames,
  };
}

function cachedTools(
  { mcp, projectMcp }: Controller,
  server: { typeId: string } | { projectId: string; name: string },
) {
  // The schemas are strict, so the presence of typeId is enough to tell the two forms apart.
  return "typeId" in server ? mcp.tools(server.typeId) : projectMcp.tools(server.projectId, server.name);
}
