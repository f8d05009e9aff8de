import { promiseTimeout } from "@vueuse/core";
import { computed, type InjectionKey, ref, shallowRef } from "vue";
import type { OperationRequest } from "#ipc/operations.ts";
import type { RuntimeStatus } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { createDeviceStatus, isAbsent } from "./device-status.ts";
import type { Told } from "./followed-status.ts";
import { providerDetails } from "./provider-details.ts";

export type ProviderStatusStore = ReturnType<typeof createProviderStatusStore>;
export const providerStatusKey: InjectionKey<ProviderStatusStore> = Symbol("tarn-local.provider-status");

const START_LOOKS = 5;
const START_LOOK_DELAY = 2_000;

const USABLE_RUNTIMES: RuntimeStatus["state"][] = ["ready", "image-missing", "image-building"];

/** What the AI set-up and settings pages show of providers, classifier and sandbox runtime, and what they can do about it. */
export function createProviderStatusStore(bridge: WindowBridge, status = createDeviceStatus(bridge)) {
  const told = computed(() => ({
    providers: status.providers.told.value,
    classifier: status.classifier.told.value,
    runtime: status.runtime.told.value,
  }));
  const providers = computed(() => latest(told.value.providers)?.providers ?? null);
  const classifier = computed(() => latest(told.value.classifier));
  const runtime = computed(() => latest(told.value.runtime));
  /** What this build does not have: no failure, and nothing that a run waits for. */
  const absent = computed(() => ({
    classifier: isAbsent(told.value.classifier?.failure),
    runtime: isAbsent(told.value.runtime?.failure),
  }));
  const loadError = computed(() => {
    const failed = Object.values(told.value).find((each) => each?.failure && !isAbsent(each.failure));
    return failed ? sentence(failed.failure) : null;
  });
  const actionFailure = shallowRef<{ action: string; message: string } | null>(null);
  const busy = ref<string | null>(null);
  const { refresh } = status;

  const isOllamaDown = () => providers.value?.ollama.state === "not-running";

  /** Runs one action at a time; its failure shows until the next one starts. */
  async function act(name: string, action: () => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = name;
    actionFailure.value = null;
    try {
      await action();
    } catch (error) {
      actionFailure.value = { action: name, message: sentence(error) };
    } finally {
      busy.value = null;
    }
  }

  const anyProviderReady = computed(() => providerDetails(providers.value).some(({ state }) => state === "ready"));

  return {
    providers,
    classifier,
    runtime,
    absent,
    /** What the last action failed with, else what could not be read. */
    error: computed(() => actionFailure.value?.message ?? loadError.value),
    /** The name of the action that `error` is about, or null. */
    failedAction: computed(() => actionFailure.value?.action ?? null),
    /** Nothing was read yet. */
    loading: computed(() => Object.values(told.value).includes(null)),
    /** The person waits for a check that was asked for. */
    checking: computed(() => status.checks.value > 0),
    /** The name of the running action. */
    busy,
    anyProviderReady,
    /** Everything that a run needs is there, or comes by itself. */
    complete: computed(
      () =>
        anyProviderReady.value &&
        (absent.value.classifier ||
          (Boolean(classifier.value?.selection) && classifier.value?.availability.state === "ready")) &&
        (absent.value.runtime || Boolean(runtime.value && USABLE_RUNTIMES.includes(runtime.value.state))),
    ),

    refresh,
    startOllama: () =>
      act("start-ollama", async () => {
        try {
          await callOperation(bridge, "provider.start", { provider: "ollama" });
        } finally {
          await refresh(true);
        }
        // Its server answers some moments after the application has opened.
        for (let look = 0; look < START_LOOKS && isOllamaDown(); look++) {
          await promiseTimeout(START_LOOK_DELAY);
          await refresh(true);
        }
      }),
    allowApiKey: (provider: OperationRequest<"provider.allowApiKey">["provider"], allowed: boolean) =>
      act(`api-key-${provider}`, async () => {
        await callOperation(bridge, "provider.allowApiKey", { provider, allowed });
        await refresh(false);
      }),
    select: (engineId: string) =>
      act("select", async () => {
        status.classifier.replace(await callOperation(bridge, "classifier.select", { engineId }));
      }),
    buildImage: () =>
      act("build-image", async () => {
        await callOperation(bridge, "runtime.prepareImage");
        await refresh(false);
      }),
  };
}

/** The answer of the last look, unless that failed. */
function latest<Value>(told: Told<Value> | null): Value | null {
  return told && !told.failure ? told.value : null;
}

function sentence(error: unknown): string {
  return failureMessage(error, "That did not work. Try again.");
}
