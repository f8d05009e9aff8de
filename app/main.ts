import { createApp } from "vue";
import { config } from "zod";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import "#kit/styles.css";
import App from "./product/shell/app.vue";
import { installLocalHost } from "./product/shell/host/install.ts";
import { createAppRouter } from "./product/shell/router.ts";

declare global {
  interface Window {
    /** Made by the bridge script before this page's own scripts run. */
    readonly tarnLocal: WindowBridge;
  }
}

// The page's security policy forbids compiling schemas to code.
config({ jitless: true });
const app = createApp(App);
installLocalHost(app, { router: createAppRouter(), bridge: window.tarnLocal });
app.mount("#app");
