import { promiseTimeout } from "@vueuse/core";
import { computed, type InjectionKey, ref, shallowRef } from "vue";
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import type { ProviderStatus, RuntimeStatus } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { providerDetails } from "./provider-details.ts";

type StoreOptions = {
  bridge: WindowBridge;
  /** Called after every load with its check flag, and after every action that succeeded. */
  onChange?: (check: boolean) => void;
  pollDelay?: number;
};

export type ProviderStatusStore = ReturnType<typeof createProviderStatusStore>;
export const providerStatusKey: InjectionKey<ProviderStatusStore> = Symbol("tarn-local.provider-status");

const START_LOOKS = 5;
const START_LOOK_DELAY = 2_000;

const USABLE_RUNTIMES: RuntimeStatus["state"][] = ["ready", "image-missing", "image-building"];

/** What the AI set-up and settings pages show of providers, classifier and sandbox runtime, and what they can do about it. */
export function createProviderStatusStore({ bridge, onChange = () => {}, pollDelay = 1_500 }: StoreOptions) {
  const providers = shallowRef<ProviderStatus["providers"] | null>(null);
  const classifier = shallowRef<ClassifierStatus | null>(null);
  const runtime = shallowRef<RuntimeStatus | null>(null);
  /** What this build does not have: no failure, and nothing that a run waits for. */
  const absent = shallowRef({ classifier: false, runtime: false });
  const loadError = ref<string | null>(null);
  const actionFailure = shallowRef<{ action: string; message: string } | null>(null);
  const loading = ref(true);
  const checking = ref(false);
  const busy = ref<string | null>(null);
  let running: { isCheck: boolean; ended: Promise<void> } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let disposed = false;

  async function load(check: boolean): Promise<void> {
    const classifierBefore = classifier.value;
    const [providerReply, classifierReply, runtimeReply] = await Promise.allSettled([
      callOperation(bridge, "provider.status", { check }),
      callOperation(bridge, "classifier.status", { check }),
      callOperation(bridge, "runtime.status", { check }),
    ]);
    if (disposed) return;
    providers.value = valueOrNull(providerReply)?.providers ?? null;
    // A model chosen meanwhile is newer than this answer may be.
    if (classifier.value === classifierBefore) classifier.value = valueOrNull(classifierReply);
    runtime.value = valueOrNull(runtimeReply);
    absent.value = { classifier: isAbsent(classifierReply), runtime: isAbsent(runtimeReply) };
    const failed = [providerReply, classifierReply, runtimeReply].find(
      (reply) => reply.status === "rejected" && !isAbsent(reply),
    );
    loadError.value = failed ? sentence((failed as PromiseRejectedResult).reason) : null;
    loading.value = false;

    clearTimeout(timer);
    if (isUnderWay()) timer = setTimeout(() => void share(false), pollDelay);
    onChange(check);
  }

  function isUnderWay(): boolean {
    return (
      runtime.value?.state === "image-building" ||
      classifier.value?.availability.state === "loading" ||
      providerDetails(providers.value).some(({ state }) => state === "checking")
    );
  }

  const isOllamaDown = () => !disposed && providers.value?.ollama.state === "not-running";

  /** Whoever asks while a load runs shares it, unless a check is wanted and it is none. */
  function share(check: boolean): Promise<void> {
    if (running && (running.isCheck || !check)) return running.ended;
    const ended = (running?.ended ?? Promise.resolve())
      .then(() => load(check))
      .finally(() => {
        if (running?.ended !== ended) return;
        running = null;
        checking.value = false;
      });
    running = { isCheck: check, ended };
    return ended;
  }

  function refresh(check = true): Promise<void> {
    if (check) checking.value = true;
    return share(check);
  }

  /** Runs one action at a time; its failure shows until the next one starts. */
  async function act(name: string, action: () => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = name;
    actionFailure.value = null;
    try {
      await action();
      onChange(false);
    } catch (error) {
      actionFailure.value = { action: name, message: sentence(error) };
    } finally {
      busy.value = null;
    }
  }

  const anyProviderReady = computed(() => providerDetails(providers.value).some(({ state }) => state === "ready"));

  void refresh(false);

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
    loading,
    /** The person waits for a check that was asked for. */
    checking,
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
        classifier.value = await callOperation(bridge, "classifier.select", { engineId });
      }),
    buildImage: () =>
      act("build-image", async () => {
        await callOperation(bridge, "runtime.prepareImage");
        await refresh(false);
      }),

    /** Ends the polls; answers that are still on their way are dropped. */
    dispose(): void {
      disposed = true;
      clearTimeout(timer);
    },
  };
}

function isAbsent(result: PromiseSettledResult<unknown>): boolean {
  return (
    result.status === "rejected" && result.reason instanceof OperationFailure && result.reason.code === "unavailable"
  );
}

function valueOrNull<Value>(result: PromiseSettledResult<Value>): Value | null {
  return result.status === "fulfilled" ? result.value : null;
}

function sentence(error: unknown): string {
  return failureMessage(error, "That did not work. Try again.");
}
