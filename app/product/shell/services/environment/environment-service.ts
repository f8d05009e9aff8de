/*
 * Joins the calls to main with the functions that shape their replies for display. Reading works
 * for an environment in any state, while control and logs need a ready one and otherwise fail with
 * the reason the status gives. Nothing is cached here: each call asks anew, and a change returns
 * no new view, so the caller has to read again to see its effect.
 */
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { NO_COPY } from "#shared/workspace/no-copy.ts";
import { callOperation } from "../../base/call-operation.ts";
import type { EnvironmentCard } from "./environment-cards.ts";
import {
  type AppAction,
  type CallOptions,
  createEnvironmentClient,
  requireReady,
  type StartWays,
} from "./environment-client.ts";
import type { EnvironmentSecret, SecretScope } from "./environment-secrets.ts";
import { environmentSummaryPills } from "./environment-summary-pills.ts";
import { environmentView } from "./environment-view.ts";
import { logLinesOf } from "./logs-view.ts";
import { isLoopbackAddress } from "./loopback-address.ts";

type Target = Pick<EnvironmentCard, "kind" | "name">;

/** Shows and steers the apps of a thread's sandbox for its Environment pane. */
export function createEnvironmentToolService(bridge: Pick<WindowBridge, "invoke">) {
  const client = createEnvironmentClient(bridge);
  return {
    read: async (threadId: string, options?: CallOptions) => environmentView(await client.status(threadId, options)),

    /** How the environment stands in a few words, which costs little to ask. */
    summary: async (threadId: string, options?: CallOptions) =>
      environmentSummaryPills(await client.summary(threadId, options)),

    async control(threadId: string, target: Target, action: AppAction): Promise<void> {
      if (target.kind !== "app") throw new Error("This environment does not expose service or setup controls.");
      // The reply to an action is itself a status, so one that is not ready becomes an error
      // instead of passing for success.
      requireReady(await client[action](threadId, target.name));
    },

    async logs(threadId: string, target: Target, options?: CallOptions): Promise<string[]> {
      // logLines comes after the spread, so the 100 lines hold whatever the options carry.
      return logLinesOf(requireReady(await client.status(threadId, { ...options, logLines: 100 })), target);
    },

    async saveSecret(threadId: string, secret: EnvironmentSecret, value: string, scope: SecretScope): Promise<void> {
      const { name, receiver, repo = "." } = secret;
      if (!receiver) throw new Error("No app of this environment gets the value.");
      // Sends the receiver and not the secret's own app, which is null for a secret that all apps
      // of the repository share; there the receiver is the first of these apps.
      await callOperation(bridge, "sandboxSecrets.save", { threadId, repo, app: receiver, name, scope, value });
    },

    async removeSecret(threadId: string, secret: EnvironmentSecret, scope: SecretScope): Promise<void> {
      // Needs no receiver, so a saved value can still be removed once no app uses it. App stays
      // null for a shared secret.
      const { app, name, repo = "." } = secret;
      await callOperation(bridge, "sandboxSecrets.remove", { threadId, repo, app, name, scope });
    },

    /** Opens an app in the person's browser. */
    async openExternal(url: string): Promise<void> {
      // Checked before the call, so that any other address is refused without reaching main.
      if (!isLoopbackAddress(url)) {
        throw new Error("Only apps on this computer’s loopback address can be opened from Environment.");
      }
      await callOperation(bridge, "app.openExternal", { url });
    },

    async startEnvironment(threadId: string, ways?: StartWays): Promise<void> {
      // The empty object fills the place of the call options, since the ways come third.
      const { state } = await client.activate(threadId, {}, ways);
      if (state === "none") throw new Error(NO_COPY);
    },
  };
}
