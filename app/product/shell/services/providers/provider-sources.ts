import { type ComputedRef, computed } from "vue";
import type { ModelAvailability, ProviderRecovery } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { type Availability, READY, type Recovery } from "../../base/status/availability.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { createDeviceStatus, isChecking } from "./device-status.ts";
import type { FollowedStatus } from "./followed-status.ts";
import { providerDetails } from "./provider-details.ts";

export type SourceState<Value> = {
  state: "loading" | "ready" | "error";
  /** What was read last; a failure keeps it. */
  value: Value | null;
  message: string;
};

export type ProviderSources = ReturnType<typeof createProviderSources>;

/** What the model pickers know of the providers and the classifier, read when first needed. */
export function createProviderSources(bridge: WindowBridge, status = createDeviceStatus(bridge)) {
  const recheck = () => status.refresh();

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
    providers: sourceOf(
      status.providers,
      ({ providers }) => providerDetails(providers ?? null),
      ({ providers }) => isChecking(providers),
      "Could not read the models.",
    ),
    classifier: sourceOf(
      status.classifier,
      (classifier) => classifier,
      () => false,
      "Could not read the classifier.",
    ),

    /** Has every provider and the classifier checked anew. */
    recheck,

    /** Reads the providers unless they are known. */
    async loadProviders(): Promise<void> {
      if (!status.providers.told.value) await status.providers.refresh(false);
    },
    async loadClassifier(): Promise<void> {
      if (!status.classifier.told.value) await status.classifier.refresh(false);
    },
    /** Resolves when the providers are as well known as they can be now. */
    ensureProviders: () => status.providers.settled(),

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

function sourceOf<Answer, Value>(
  { told }: FollowedStatus<Answer>,
  read: (answer: Answer) => Value,
  isIncomplete: (answer: Answer) => boolean,
  otherwise: string,
): ComputedRef<SourceState<Value>> {
  return computed(() => {
    if (!told.value) return { state: "loading", value: null, message: "" };
    const { value: answer, failure, isStalled } = told.value;
    const value = answer && read(answer);
    if (failure) return { state: "error", value, message: failureMessage(failure, otherwise) };
    return { state: isIncomplete(answer!) && !isStalled ? "loading" : "ready", value, message: "" };
  });
}
