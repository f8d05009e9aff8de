/*
 * Builds the window's services around one bridge and provides each under its injection key. The
 * controller connection comes first, because the bridge it returns is what the other services are
 * built on; the previews come before the local services, and these before whatever needs identity,
 * appearance or device status. Only when everything is provided does the connection start, and
 * unmounting the app undoes the subscription, the connection and the device status.
 */
import { createPinia } from "pinia";
import type { App } from "vue";
import type { Router } from "vue-router";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { AppearanceOptions } from "./shell/base/appearance/appearance.ts";
import { controllerConnectionKey, createControllerStatus } from "./shell/base/connection/controller-connection.ts";
import { installShellLayout } from "./shell/base/shell-layout.ts";
import { createRepositorySettings, repositorySettingsKey } from "./shell/base/status/repository-settings.ts";
import { createRunQueue, runQueueKey } from "./shell/frame/run-queue/run-queue.ts";
import { createWindowService, windowServiceKey } from "./shell/frame/tabs/window-service.ts";
import { createUpdateService, updateServiceKey } from "./shell/frame/update/update-service.ts";
import { createForumAttachmentsService, forumAttachmentsKey } from "./shell/services/forum/forum-attachments.ts";
import { createForumService, forumServiceKey } from "./shell/services/forum/forum-service.ts";
import { createLocalServices } from "./shell/services/host/local-services.ts";
import { installProductServices } from "./shell/services/host/product-services.ts";
import { createProviderStatusStore, providerStatusKey } from "./shell/services/providers/provider-status-store.ts";
import { createTarnService, tarnServiceKey } from "./shell/services/tarn/tarn-service.ts";
import { createWikiHost, wikiHostKey } from "./shell/services/wiki/wiki-host.ts";
import { createWikiSpaces, wikiSpacesKey } from "./wiki/spaces/wiki-spaces.ts";
import { databaseBrowserKey, windowDatabaseBrowser } from "./workspace/database/service/database-browser-service.ts";
import { AgentBrowser, agentBrowserKey } from "./workspace/preview/agent/agent-browser.ts";
import { WindowPreviews, windowPreviewsKey } from "./workspace/preview/host/window-previews.ts";

export type HostOptions = { router: Router; bridge: WindowBridge; appearance: AppearanceOptions };

/** Installs everything that the window's components reach by injection; they never touch the bridge themselves. */
export function installLocalHost(app: App, { router, bridge: raw, appearance }: HostOptions) {
  app.use(createPinia());
  app.use(router);
  installShellLayout(app);

  // Only the connection gets the raw bridge. The services below take the bridge that it hands
  // back, so a service added here should do the same.
  const connection = createControllerStatus(raw);
  app.provide(controllerConnectionKey, connection);
  const { bridge } = connection;

  // One instance is shared three ways: components inject it, the agent browser works on it, and
  // the local services get it as their preview tabs. A second instance would split that state.
  const previews = new WindowPreviews(bridge);
  app.provide(windowPreviewsKey, previews);
  app.provide(agentBrowserKey, new AgentBrowser(bridge, previews));
  // Later lines use what this returns: the appearance for the database browser, the identity for
  // the forum and the device status for the provider store. It can't move below them.
  const services = createLocalServices({ connection, router, appearance, previewTabs: previews });
  installProductServices(app, services);
  app.provide(databaseBrowserKey, windowDatabaseBrowser(bridge, services.appearance.resolved));

  // The spaces are built on the same host that is provided, not on one of their own.
  const wiki = createWikiHost({ bridge, router });
  app.provide(wikiHostKey, wiki);
  app.provide(wikiSpacesKey, createWikiSpaces(wiki));

  app.provide(forumServiceKey, createForumService({ bridge, router, identity: services.identity }));
  app.provide(forumAttachmentsKey, createForumAttachmentsService(bridge));
  app.provide(tarnServiceKey, createTarnService(bridge));

  app.provide(repositorySettingsKey, createRepositorySettings(bridge));
  app.provide(windowServiceKey, createWindowService(bridge));
  app.provide(updateServiceKey, createUpdateService(bridge));
  app.provide(providerStatusKey, createProviderStatusStore(bridge, services.deviceStatus));
  app.provide(runQueueKey, createRunQueue(bridge));

  // Subscribed before the connection starts, so that no recovery can come before there is someone
  // to hear it. The returned function ends the subscription.
  const forget = connection.onRecovered(() => void services.refreshAfterRecovery());
  connection.start();
  // It answers once the controller is there; after a failure the recovery asks again.
  services.identity.refresh().catch(() => {});
  // The subscription is dropped before the connection stops, so stopping can't set off another
  // refresh.
  app.onUnmount(() => {
    forget();
    connection.stop();
    services.deviceStatus.dispose();
  });
  return { services };
}
