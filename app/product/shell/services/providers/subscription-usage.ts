/*
 * Reads how much of the Claude and Codex subscriptions is used. Both usage methods go through one
 * shared `read`, which asks over the bridge and turns an "unavailable" reply into an error, so a
 * caller gets usage or a rejection. Nothing is cached: each call asks again.
 */
import type { CodexUsage, SubscriptionUsage } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

/** Whose subscription a run was paid with. */
export type SubscriptionSource = {
  provider: "claude" | "openai";
  kind: "hosted" | "passive" | "oauth";
  scope?: string;
};

/** What is used of the subscriptions that the agents on this device are signed in with. */
export function createSubscriptionUsageService(bridge: WindowBridge) {
  async function read(provider: "claude" | "codex") {
    const reply = await callOperation(bridge, "provider.usage", { provider });
    if (reply.state === "unavailable") throw new Error(reply.message);
    return reply;
  }

  return {
    deviceLocal: true,
    async claudeUsage(): Promise<SubscriptionUsage> {
      const reply = await read("claude");
      // This check also narrows the reply, so that `usage` has the type the method promises.
      if (reply.provider !== "claude") throw new Error("Claude subscription usage is unavailable.");
      return reply.usage;
    },
    async chatGptUsage(): Promise<CodexUsage> {
      const reply = await read("codex");
      if (reply.provider !== "codex") throw new Error("Codex subscription usage is unavailable.");
      return reply.usage;
    },
    // Only "openai" with "passive" gives a credential; "openai" with "oauth", for example, gives
    // null. The source's own `scope` is not read.
    resolveChatGptCredential: ({ provider, kind }: SubscriptionSource) =>
      provider === "openai" && kind === "passive" ? { id: "local-codex", scope: "user" } : null,
  };
}
