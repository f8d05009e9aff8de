import { promiseTimeout } from "@vueuse/core";
import { type ShallowRef, shallowReadonly, shallowRef } from "vue";
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { ModelAvailability, ProviderDetail, ProviderRecovery } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { type Availability, READY, type Recovery } from "../../base/status/availability.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { CheckedLoad } from "./checked-load.ts";
import { providerDetails } from "./provider-details.ts";

export type SourceState<Value> = {
  state: "idle" | "loading" | "ready" | "error";
  /** What was read last; a failure keeps it. */
  value: Value | null;
  message: string;
};

export type ProviderSources = ReturnType<typeof createProviderSources>;

/** The waits between polls while a provider is still checking, in milliseconds: some twenty seconds in all. */
const POLL_SCHEDULE = [300, 700, 1_000, 1_500, 2_000, 2_000, 3_000, 3_000, 3_000, 4_000];

/** What the model pickers know of the providers and the classifier, read when first needed. */
export function createProviderSources(bridge: WindowBridge) {
  const providers = source<ProviderDetail[]>();
  const classifier = source<ClassifierStatus>();
  let stillChecking = false;

  const providerLoad = new CheckedLoad(async (check) => {
    start(providers);
    stillChecking = false;
    try {
      for (let poll = 0; ; poll++) {
        const reply = await callOperation(bridge, "provider.status", { check: check && poll === 0 });
        const value = providerDetails(reply.providers);
        const checking = value.some(({ state }) => state === "checking");
        const wait = POLL_SCHEDULE[poll];
        const goesOn = checking && wait !== undefined;
        providers.value = { state: goesOn ? "loading" : "ready", value, message: reply.message };
        if (!goesOn) {
          stillChecking = checking;
          return;
        }
        await promiseTimeout(wait);
      }
    } catch (error) {
      fail(providers, error, "Could not read the models.");
    }
  });

  const classifierLoad = new CheckedLoad(async (check) => {
    start(classifier);
    try {
      const value = await callOperation(bridge, "classifier.status", { check });
      classifier.value = { state: "ready", value, message: "" };
    } catch (error) {
      fail(classifier, error, "Could not read the classifier.");
    }
  });

  async function load(check: boolean): Promise<void> {
    await Promise.all([providerLoad.run(check), classifierLoad.run(check)]);
  }
  const recheck = () => load(true);

  function recoveryFor(kind: ProviderRecovery): Recovery {
    if (kind !== "start") return { label: "Check again", run: recheck };
    return {
      label: "Start Ollama",
      async run() {
        await callOperation(bridge, "provider.start", { provider: "ollama" });
        await recheck();
      },
    };
  }

  return {
    providers: shallowReadonly(providers),
    classifier: shallowReadonly(classifier),

    refresh: () => load(false),
    /** Has every provider and the classifier checked anew. */
    recheck,

    /** Reads the providers unless they are known. */
    async loadProviders(): Promise<void> {
      if (providers.value.state === "idle" || stillChecking) await providerLoad.run(false);
    },
    async loadClassifier(): Promise<void> {
      if (classifier.value.state === "idle") await classifierLoad.run(false);
    },
    /** Resolves when the providers are as well known as they can be now. */
    async ensureProviders(): Promise<void> {
      const { state } = providers.value;
      if (state === "idle" || state === "error" || stillChecking) await providerLoad.run(false);
      else await providerLoad.running;
    },

    recoveryFor,
    /** A model's or the classifier's availability, with something to run in place of a recovery's name. */
    availability(availability: ModelAvailability): Availability {
      switch (availability.state) {
        case "ready":
          return READY;
        case "loading":
          return { state: "loading", ...(availability.message && { message: availability.message }) };
        case "unavailable": {
          const { reason, message, recovery } = availability;
          return { state: "unavailable", reason, message, ...(recovery && { recovery: recoveryFor(recovery) }) };
        }
      }
    },
  };
}

function source<Value>(): ShallowRef<SourceState<Value>> {
  return shallowRef<SourceState<Value>>({ state: "idle", value: null, message: "" });
}

function start<Value>(source: ShallowRef<SourceState<Value>>): void {
  if (!source.value.value) source.value = { ...source.value, state: "loading" };
}

function fail<Value>(source: ShallowRef<SourceState<Value>>, error: unknown, otherwise: string): void {
  source.value = { ...source.value, state: "error", message: failureMessage(error, otherwise) };
}
