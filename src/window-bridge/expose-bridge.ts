import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import type { PageLink } from "#platform/page.ts";
import { createBridge } from "./bridge.ts";

/** Gives the page its one road to main, the global `tarnLocal`. */
export function exposeBridge(link: PageLink): void {
  const bridge = createBridge({
    invoke: (channel, request) => link.invoke(channel, request),
    onStreamPort: (listener) => link.onStreamPort(STREAM_PORT_CHANNEL, listener),
  });
  link.expose("tarnLocal", bridge);
}
