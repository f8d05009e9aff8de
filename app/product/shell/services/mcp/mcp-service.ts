/*
 * Turns each operation on MCP servers into a method over the window bridge. Every method ends in
 * `callOperation`; some pass a whole request through, others build it from a single id. State is
 * not kept here, so callers read the list again after a change.
 */
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type McpService = ReturnType<typeof createMcpService>;

/** The outside MCP servers of this Mac. */
export function createMcpService(bridge: WindowBridge) {
  // `Name` is fixed by the operation given, so each resulting method accepts only the request of
  // that operation.
  const call =
    <Name extends OperationName>(name: Name) =>
    (request: OperationRequest<Name>) =>
      callOperation(bridge, name, request);
  return {
    list: () => callOperation(bridge, "mcp.list"),
    connect: call("mcp.connect"),
    createCustom: call("mcp.createCustom"),
    authorize: call("mcp.authorize"),
    authorizeCustom: call("mcp.authorizeCustom"),
    async cancelAuthorize(request: OperationRequest<"mcp.cancelAuthorize">): Promise<void> {
      await callOperation(bridge, "mcp.cancelAuthorize", request);
    },
    // Awaiting without returning hides the answer, yet a failure still reaches the caller.
    async disconnect(id: string): Promise<void> {
      await callOperation(bridge, "mcp.disconnect", { id });
    },
    test: (id: string) => callOperation(bridge, "mcp.test", { id }),
    async removeCustom(typeId: string): Promise<void> {
      await callOperation(bridge, "mcp.removeCustom", { typeId });
    },
  };
}
