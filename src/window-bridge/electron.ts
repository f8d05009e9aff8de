import { config } from "zod";
import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import { pageLink } from "#platform/electron/page.ts";
import { createBridge } from "./bridge.ts";

// The page's security policy forbids compiling schemas to code.
config({ jitless: true });
const link = pageLink();
link.expose(
  "tarnLocal",
  createBridge({
    invoke: (channel, request) => link.invoke(channel, request),
    onStreamPort: (listener) => link.onStreamPort(STREAM_PORT_CHANNEL, listener),
  }),
);
