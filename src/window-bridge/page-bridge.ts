import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { PageLink } from "#platform/page.ts";
import { createBridge } from "./bridge.ts";

/** What the page's own scripts see of the bridge: a global of this name, and nothing else. */
export const BRIDGE_GLOBAL = "tarnLocal";

/** The bridge over a page's link to main. */
export function pageBridge(link: PageLink): WindowBridge {
  return createBridge({
    invoke: (channel, request) => link.invoke(channel, request),
    onStreamPort: (listener) => link.onStreamPort(STREAM_PORT_CHANNEL, listener),
  });
}
