/*
 * Starts the window's app: recovery of unsent words begins first, the local host is installed
 * meanwhile, and mounting waits until the recovery is fulfilled. The import without names leads
 * because modules are evaluated in import order.
 */
import "#shared/schemas-without-evaluation.ts";

import { createApp } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import "#kit/styles.css";
import App from "./product/app.vue";
import { isFirstRun } from "./product/first-run.ts";
import { installLocalHost } from "./product/install.ts";
import { createAppRouter } from "./product/router.ts";
import { unsentWords } from "./product/shell/services/unsent-words/unsent-words.ts";

declare global {
  interface Window {
    /** Made by the bridge script before this page's own scripts run. */
    readonly tarnLocal: WindowBridge;
  }
}

// Pages read it as soon as they are there.
const recovery = unsentWords.recover();
// Browsers send `storage` to the other documents of an origin, not to the one that wrote.
window.addEventListener("storage", (event) => unsentWords.changed(event));

const bridge = window.tarnLocal;
const app = createApp(App);
installLocalHost(app, {
  bridge,
  router: createAppRouter(undefined, { firstRun: () => isFirstRun(bridge) }),
  appearance: {
    matchMedia: window.matchMedia.bind(window),
    storage: window.localStorage,
    root: document.documentElement,
  },
});
void recovery.then(() => app.mount("#app"));
