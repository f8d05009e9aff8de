import { ref } from "vue";
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { ProviderStatus, RuntimeStatus } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { FollowedStatus } from "./followed-status.ts";
import { providerDetails } from "./provider-details.ts";

export type DeviceStatus = ReturnType<typeof createDeviceStatus>;

/**
 * How the AI providers, the classifier and Docker stand on this Mac. Everything in the window that tells of them reads it
 * here, so that no two places contradict each other.
 */
export function createDeviceStatus(bridge: WindowBridge) {
  const providers = new FollowedStatus<ProviderStatus>({
    read: (check) => callOperation(bridge, "provider.status", { check }),
    courseOf: ({ state, providers }) => (isChecking(providers) ? "changing" : state === "ready" ? "steady" : "lacking"),
    isFinal: isAbsent,
  });
  const classifier = new FollowedStatus<ClassifierStatus>({
    read: (check) => callOperation(bridge, "classifier.status", { check }),
    courseOf: ({ selection, availability: { state } }) =>
      state === "loading" ? "changing" : state === "ready" && selection ? "steady" : "lacking",
    isFinal: isAbsent,
  });
  const runtime = new FollowedStatus<RuntimeStatus>({
    read: (check) => callOperation(bridge, "runtime.status", { check }),
    courseOf: ({ state }) => (state === "image-building" ? "changing" : state === "ready" ? "steady" : "lacking"),
    isFinal: isAbsent,
  });
  const all = [providers, classifier, runtime];
  const checks = ref(0);

  return {
    providers,
    classifier,
    runtime,
    /** How many checks the person waits for. */
    checks,

    /** Reads everything again; with `check` the controller looks anew. */
    async refresh(check = true): Promise<void> {
      if (check) checks.value++;
      await Promise.all(all.map((status) => status.refresh(check)));
      if (check) checks.value--;
    },
    /** Reads everything again, and has the controller look anew at what was not there. */
    async lookAgain(): Promise<void> {
      await Promise.all(all.map((status) => status.lookAgain()));
    },
    dispose(): void {
      for (const status of all) status.dispose();
    },
  };
}

/** Whether this build lacks what was asked for. */
export function isAbsent(failure: unknown): boolean {
  return failure instanceof OperationFailure && failure.code === "unavailable";
}

export function isChecking(providers: ProviderStatus["providers"]): boolean {
  return providerDetails(providers ?? null).some(({ state }) => state === "checking");
}
