import { createPinia } from "pinia";
import type { App } from "vue";
import type { Router } from "vue-router";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { controllerConnectionKey, createControllerStatus } from "../connection/controller-connection.ts";

export type HostOptions = { router: Router; bridge: WindowBridge };

/** Installs everything that the window's components reach by injection; they never touch the bridge themselves. */
export function installLocalHost(app: App, { router, bridge }: HostOptions): void {
  app.use(createPinia());
  app.use(router);

  const connection = createControllerStatus(bridge);
  app.provide(controllerConnectionKey, connection);

  connection.start();
  app.onUnmount(() => connection.stop());
}
