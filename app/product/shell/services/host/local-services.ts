/*
 * Builds the window's shared services once and hands them out as one object. The bridge of the
 * connection reaches nearly all of them, while device status feeds the provider sources, which in
 * turn feed model choice, composers and capabilities. The order of the constants follows these
 * dependencies. Creation is synchronous: it starts a device status refresh without waiting for it,
 * and the identity stays empty until its own refresh has run.
 */
import type { Router } from "vue-router";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import { type AppearanceOptions, createAppearance } from "../../base/appearance/appearance.ts";
import type { ControllerConnection } from "../../base/connection/controller-connection.ts";
import { createNavigation } from "../../base/navigation/navigation.ts";
import { createCapabilityTable } from "../capabilities/capability-table.ts";
import { createComposerModes } from "../capabilities/composer-modes.ts";
import { openConversation } from "../conversation/conversation-client.ts";
import { createPreferencesStore } from "../conversation/preferences.ts";
import { createRetrySleep } from "../conversation/retry-sleep.ts";
import type { PreviewTabs } from "../conversation/submission.ts";
import { recordKey, windowPromptRecords } from "../prompt-storage/prompt-storage.ts";
import { createDeviceStatus } from "../providers/device-status.ts";
import { createModelOptions, resolveAutomaticSelection } from "../providers/model-options.ts";
import { createProviderSources } from "../providers/provider-sources.ts";
import { createReadiness } from "../readiness/readiness.ts";
import { createThreadsService } from "../threads/threads-service.ts";
import { createIdentity } from "./identity.ts";
import { createSandboxedFrames } from "./sandboxed-frames.ts";

/**
 * Derived from the returned object, so a service added there is at once part of what components
 * inject.
 */
export type ProductServices = ReturnType<typeof createLocalServices>;

type LocalServicesOptions = {
  connection: ControllerConnection;
  router: Router;
  appearance: AppearanceOptions;
  previewTabs?: PreviewTabs;
};

/** Composes what every page of the window builds on. */
export function createLocalServices({ connection, router, appearance, previewTabs }: LocalServicesOptions) {
  const { bridge } = connection;
  const deviceStatus = createDeviceStatus(bridge);
  // Not awaited, so the services made below must cope with a status that has not arrived yet.
  void deviceStatus.refresh(false);
  const sources = createProviderSources(bridge, deviceStatus);
  const readiness = createReadiness(bridge, deviceStatus, connection);
  const models = createModelOptions(sources);
  // Binds the provider sources once, so threads, conversations and capabilities resolve an
  // automatic selection against the same ones.
  const resolveSelection = (selection: ModelSelection) => resolveAutomaticSelection(sources, selection);
  const identity = createIdentity(bridge);
  const preferences = createPreferencesStore({ bridge });
  const sleep = createRetrySleep(connection);
  const navigation = createNavigation({ router });
  return {
    navigation,
    identity,
    identityReady: identity.ready,
    readiness,
    preferences,
    appearance: createAppearance({ bridge, ...appearance }),
    threads: createThreadsService({
      bridge,
      resolveSelection,
      // The scope is read at call time, because the identity is usually loaded after this service
      // is made. Without a scope there is no key to look under, and both that case and a missing
      // record come back as null.
      pendingStart(threadId) {
        const scope = identity.scopeKey.value;
        return (scope && windowPromptRecords.saved.get(recordKey(scope, threadId))) || null;
      },
    }),
    conversations: {
      // Conversations are opened per thread id, but they share readiness, model availability and
      // the retry sleep of the window.
      open: (threadId: string) =>
        openConversation(
          { bridge, readiness, resolveSelection, previewTabs, modelAvailability: models.modelAvailability, sleep },
          threadId,
        ),
    },
    composer: { open: () => createComposerModes({ bridge, sources }) },
    models,
    frames: createSandboxedFrames(bridge),
    capabilities: createCapabilityTable(bridge, { navigation, sources, resolveSelection }),
    deviceStatus,

    /** Reads again what may have changed while the controller was away. One failure does not stop the others. */
    async refreshAfterRecovery(): Promise<void> {
      // A rejected refresh is swallowed here, so callers can't learn from this promise which of
      // the three failed. A failed identity refresh keeps the earlier facts, since they are
      // assigned only after the answer has come.
      await Promise.allSettled([identity.refresh(), preferences.refresh(), deviceStatus.refresh(false)]);
    },
  };
}
