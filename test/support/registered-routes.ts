/*
 * Registers the real operation handlers in a map instead of on a platform, so that a test can call
 * them by operation name and read the reply envelope. A call goes through the channel's handler to
 * a context whose controller is backed by a scripted worker. The same fake window serves the trust
 * check and the default sender.
 */
import type { ReplyEnvelope } from "#ipc/envelope.ts";
import { channelOf } from "#ipc/envelope.ts";
import type { OperationName } from "#ipc/operations.ts";
import type { Keychain, Platform, Sender } from "#platform/types.ts";
import { RENDERER_URL } from "#shared/links/app-origin.ts";
import { createControllerApi } from "../../src/main/controller-api/controller-api.ts";
import { assertTrusted } from "../../src/main/ipc-routes/assert-trusted.ts";
import { registerOperations } from "../../src/main/ipc-routes/register-operations.ts";
import type { RouteContext } from "../../src/main/ipc-routes/route-context.ts";
import { createKeychainSecrets } from "../../src/main/keychain/keychain-secrets.ts";
import { FolderSelections } from "../../src/main/side-windows/folder-selections.ts";
import { FakeWindow } from "./fake-window.ts";
import { ScriptedWorker } from "./scripted-worker.ts";

/** "Encrypts" to the same text, so that a test can read what was sealed. */
const openKeychain: Keychain = {
  available: () => true,
  encrypt: (text) => Buffer.from(text),
  decrypt: (bytes) => Buffer.from(bytes).toString(),
};

/** Every operation as a window can call it, with a controller that answers as a test says. */
export function registeredRoutes(
  answers: ScriptedWorker["answers"] = {},
  services: Partial<RouteContext> = {},
  keychain: Partial<Keychain> = {},
) {
  const worker = new ScriptedWorker(answers);
  // Links, revealed paths and attachment ids all land in this one list, in the order of the calls.
  const opened: string[] = [];
  const window = new FakeWindow();
  const context: RouteContext = {
    controller: createControllerApi(worker),
    secrets: createKeychainSecrets({ ...openKeychain, ...keychain }),
    selections: new FolderSelections(),
    setThemeSource: () => {},
    async openExternal(url) {
      opened.push(url);
    },
    // Replies with the cancel value that came with the message, as if the person had declined. A
    // test of the confirmed path passes its own `message` in `services`.
    message: async ({ cancel }) => cancel,
    revealPath: (path) => opened.push(path),
    osNotificationsSupported: () => true,
    openForumAttachment: (id) => opened.push(id),
    streams: { openStream: () => Promise.reject(new Error("There is no stream.")) },
    chooseFolder: async () => null,
    ...services,
  };

  // Keyed by channel, not by operation name, so lookups go through `channelOf`.
  const handlers = new Map<string, Parameters<Platform["handle"]>[1]>();
  registerOperations(
    { handle: (channel, handler) => void handlers.set(channel, handler) },
    { context: () => context, assertTrusted: (sender) => assertTrusted(sender, window) },
  );
  // Passes for the app's own page: main frame, renderer URL and the window that the check knows. A
  // test of a refusal passes another sender as the third argument of `invoke`.
  const appPage: Sender = { window, mainFrame: true, url: RENDERER_URL };
  const invoke = (name: OperationName, request: unknown, sender = appPage) =>
    handlers.get(channelOf(name))!(sender, request) as Promise<ReplyEnvelope>;
  return { invoke, worker, context, opened };
}
