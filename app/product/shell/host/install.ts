/*
 * Sets up one window's Vue application: the store, router and layout come first, then the
 * services, and last of all the controller connection starts. The product services get the router
 * wrapped as a navigation object.
 */
import { createPinia } from "pinia";
import type { App } from "vue";
import type { Router } from "vue-router";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { installShellLayout } from "../chrome/shell-layout.ts";
import { controllerConnectionKey, createControllerStatus } from "../connection/controller-connection.ts";
import { createNavigation } from "../navigation/navigation.ts";
import { createRunQueue, runQueueKey } from "../run-queue/run-queue.ts";
import { installProductServices } from "./product-services.ts";

export type HostOptions = { router: Router; bridge: WindowBridge };

/** Installs everything that the window's components reach by injection; they never touch the bridge themselves. */
export function installLocalHost(app: App, { router, bridge }: HostOptions): void {
  app.use(createPinia());
  app.use(router);
  installShellLayout(app);

  const connection = createControllerStatus(bridge);
  app.provide(controllerConnectionKey, connection);

  installProductServices(app, { navigation: createNavigation({ router }) });
  // The queue talks through the connection's own bridge, not the raw one that was passed in.
  app.provide(runQueueKey, createRunQueue(connection.bridge));

  // Started only after everything above is provided; unmounting the application ends it.
  connection.start();
  app.onUnmount(() => connection.stop());
}
