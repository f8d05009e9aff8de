import { computed } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import type { ControllerConnection } from "../../base/connection/controller-connection.ts";
import type { Availability } from "../../base/status/availability.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { createDeviceStatus, isAbsent, isChecking } from "../providers/device-status.ts";
import type { Told } from "../providers/followed-status.ts";
import {
  describeReadiness,
  type ProviderReading,
  type ReadinessNotice,
  type Recoveries,
  type RuntimeReading,
} from "./readiness-notices.ts";

const UNKNOWN = { state: "unknown", message: "" } as const;

export type Readiness = ReturnType<typeof createReadiness>;

/** Whether prompts can run on this Mac, as the providers and the sandbox stand. */
export function createReadiness(
  bridge: WindowBridge,
  status = createDeviceStatus(bridge),
  connection?: Pick<ControllerConnection, "status" | "retry">,
) {
  const provider = computed(() =>
    readingOf(status.providers.told.value, ({ state, message, providers }, isStalled): ProviderReading => {
      // A provider that is still checking may be the one that turns out ready.
      if (state === "ready" || !isChecking(providers)) return { state, message };
      return isStalled
        ? { state: "stalled", message: "Checking the AI providers on this Mac is taking too long." }
        : { state: "checking", message };
    }),
  );
  const runtime = computed(() => readingOf(status.runtime.told.value, (value): RuntimeReading => value));

  async function prepareImage(): Promise<void> {
    await callOperation(bridge, "runtime.prepareImage");
    await status.runtime.refresh(false);
  }

  const away: Availability = {
    state: "unavailable",
    reason: "offline",
    message: "Tarnwick is disconnected.",
    recovery: { label: "Retry", run: () => connection?.retry() },
  };
  const disconnected = {
    submit: away,
    submitInFolder: away,
    notices: [{ key: "connection", title: null, availability: away }] satisfies ReadinessNotice[],
  };
  const recoveries: Recoveries = {
    checkAgain: { label: "Check again", run: () => status.refresh() },
    getImage: { label: "Get it now", run: prepareImage },
    buildAgain: { label: "Try the build again", run: prepareImage },
  };
  const described = computed(() => {
    // Nothing can be looked at, and nothing comes back by itself.
    if (connection?.status.value.canRetry) return disconnected;
    return describeReadiness(provider.value, runtime.value, recoveries);
  });

  return {
    /** Whether a prompt can be submitted. */
    submit: computed(() => described.value.submit),
    /** The same for a thread that works in the person's own folder. */
    submitInFolder: computed(() => described.value.submitInFolder),
    notices: computed(() => described.value.notices),
    /** Looks anew at what is not ready, before a prompt is refused for it. */
    lookAgain: status.lookAgain,
  };
}

function readingOf<Value, Reading>(
  told: Told<Value> | null,
  read: (value: Value, isStalled: boolean) => Reading,
): Reading | typeof UNKNOWN | { state: "failed"; unavailable: boolean; message: string } {
  if (!told) return UNKNOWN;
  const { value, failure, isStalled } = told;
  if (!failure) return read(value!, isStalled);
  return { state: "failed", unavailable: isAbsent(failure), message: failureMessage(failure, "The check failed.") };
}
