import { readonly, ref, shallowReadonly, shallowRef } from "vue";
import type { LocalMcpConnection, LocalMcpOverview, LocalMcpType, McpTestResult } from "#ipc/mcp.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import type { McpService } from "./mcp-service.ts";

export type McpSettings = ReturnType<typeof createMcpSettings>;

type RemoteCredentials = { accessToken?: string | undefined; headers?: Record<string, string> | undefined };
type LocalCredentials = { environment?: Record<string, string> | undefined };
type CustomServer = Extract<OperationRequest<"mcp.createCustom">, { kind: string }>;

/** A server is connected and stored, but did not tell its tools. */
class McpTestError extends Error {}

/** The outside MCP servers as the settings show them, and what changes them. */
export function createMcpSettings(service: McpService) {
  const overview = shallowRef<LocalMcpOverview>({ types: [], connections: [] });
  const status = ref<"idle" | "pending" | "success" | "error">("idle");
  /** Why the servers could not be read. */
  const error = ref("");
  let latest = 0;

  async function refresh(): Promise<void> {
    const mine = ++latest;
    status.value = "pending";
    try {
      const found = await service.list();
      if (mine !== latest) return;
      overview.value = found;
      status.value = "success";
    } catch (failure) {
      if (mine !== latest) return;
      error.value = failureMessage(failure, "Could not load your MCP servers.");
      status.value = "error";
    }
  }

  async function checked(test: McpTestResult): Promise<void> {
    await refresh();
    if (!test.ok) throw new McpTestError(test.error);
  }

  /** The server is there either way: what is wrong with it is no failure to add it. */
  async function added(name: string, test: McpTestResult): Promise<{ error?: string }> {
    await refresh();
    return test.ok ? {} : { error: `${name.trim()} was added, but ${withoutCapital(test.error)}` };
  }

  return {
    overview: shallowReadonly(overview),
    status: readonly(status),
    error: readonly(error),
    refresh,
    async connect({ type, ...credentials }: { type: LocalMcpType } & RemoteCredentials & LocalCredentials) {
      const { accessToken, environment = {}, headers } = credentials;
      const given = type.mcpConnectionType === "local" ? { environment } : { accessToken, headers };
      await checked((await service.connect({ typeId: type.id, ...given })).test);
    },
    async authorize({ id: typeId }: LocalMcpType, { instanceUrl }: { instanceUrl?: string | undefined } = {}) {
      await checked((await service.authorize({ typeId, instanceUrl })).test);
    },
    addCustom: async (server: CustomServer) => added(server.name, (await service.createCustom(server)).test),
    authorizeCustom: async (server: OperationRequest<"mcp.authorizeCustom">) =>
      added(server.name, (await service.authorizeCustom(server)).test),
    /** Nobody waits for it: a sign-in that is over by now can't be cancelled, and none is missed. */
    cancelAuthorize(request: OperationRequest<"mcp.cancelAuthorize">): void {
      service.cancelAuthorize(request).catch(() => {});
    },
    async test({ id }: LocalMcpConnection): Promise<McpTestResult> {
      try {
        return await service.test(id);
      } finally {
        await refresh();
      }
    },
    async disconnect({ id }: LocalMcpConnection): Promise<void> {
      await service.disconnect(id);
      await refresh();
    },
    async removeCustom({ id }: LocalMcpType): Promise<void> {
      await service.removeCustom(id);
      await refresh();
    },
  };
}

/** To stand within a sentence. Names in capitals, such as OAuth or HTTP, stay as they are. */
function withoutCapital(sentence: string): string {
  return sentence.replace(/^[A-Z](?=[a-z]+ )/, (letter) => letter.toLowerCase());
}
