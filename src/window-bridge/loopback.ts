/*
 * Exposes the same bridge over the loopback link, with one change: the wrapped invoke rewrites the
 * address in replies to app.sandboxedFrame, and the later entry in the spread replaces the
 * bridge's own invoke.
 */
import "#shared/schemas-without-evaluation.ts";

import type { OperationReply } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { AppAddresses } from "#platform/loopback/app-origin.ts";
import { pageLink } from "#platform/loopback/page.ts";
import { RENDERER_SCHEME } from "#shared/links/app-origin.ts";
import { BRIDGE_GLOBAL, pageBridge } from "./page-bridge.ts";

const link = pageLink();
const bridge = pageBridge(link);
const addresses = new AppAddresses(RENDERER_SCHEME);

const invoke = async (...call: Parameters<WindowBridge["invoke"]>) => {
  const reply = await bridge.invoke(...call);
  // A failed reply has no url to rewrite, so it goes back as it came.
  if (call[0] !== "app.sandboxedFrame" || !reply.ok) return reply;
  // Chromium loads the application's documents from another address than the one that main gives them.
  const { url } = reply.value as OperationReply<"app.sandboxedFrame">;
  return { ok: true, value: { url: addresses.toPage(url) } };
};
link.expose(BRIDGE_GLOBAL, { ...bridge, invoke });
