/*
 * Exposes the bridge, built over Electron's link, to the page's scripts.
 */
import "#shared/schemas-without-evaluation.ts";

import { pageLink } from "#platform/electron/page.ts";
import { BRIDGE_GLOBAL, pageBridge } from "./page-bridge.ts";

const link = pageLink();
link.expose(BRIDGE_GLOBAL, pageBridge(link));
