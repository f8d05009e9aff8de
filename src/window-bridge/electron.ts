import "#shared/schemas-without-evaluation.ts";

import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import { pageLink } from "#platform/electron/page.ts";
import { createBridge } from "./bridge.ts";

const link = pageLink();
link.expose(
  "tarnLocal",
  createBridge({
    invoke: (channel, request) => link.invoke(channel, request),
    onStreamPort: (listener) => link.onStreamPort(STREAM_PORT_CHANNEL, listener),
  }),
);
