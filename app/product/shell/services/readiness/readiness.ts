import { computed, onScopeDispose, shallowRef } from "vue";
import type { ProviderStatus } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { providerDetails } from "../providers/provider-details.ts";
import { describeReadiness, type ProviderReading, type Recoveries, type RuntimeReading } from "./readiness-notices.ts";

const CHECKING_DELAY = 1_500;
const IMAGE_BUILD_DELAY = 3_000;
/** Reads in a row that find a provider still checking; about a minute. */
const MAX_CHECKING_READS = 40;

const UNKNOWN = { state: "unknown", message: "" } as const;

export type Readiness = ReturnType<typeof createReadiness>;

type ReadinessOptions = {
  bridge: WindowBridge;
  /** The person had all looked at again: what was unready before may be there now. */
  onChecked?: () => unknown;
  pollDelay?: number;
};

/** Whether prompts can run on this Mac: what the providers and the sandbox say, read again while something is under way. */
export function createReadiness({ bridge, onChecked, pollDelay }: ReadinessOptions) {
  const provider = shallowRef<ProviderReading>(UNKNOWN);
  const runtime = shallowRef<RuntimeReading>(UNKNOWN);
  let checkingReads = 0;
  let reading: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer), true);

  async function read(check: boolean): Promise<void> {
    const [providerReply, runtimeReply] = await Promise.allSettled([
      callOperation(bridge, "provider.status", { check }),
      callOperation(bridge, "runtime.status", { check }),
    ]);
    const latest = providerReply.status === "fulfilled" ? readingOf(providerReply.value) : failed(providerReply.reason);
    checkingReads = latest.state === "checking" ? checkingReads + 1 : 0;
    const stalled = checkingReads > MAX_CHECKING_READS;
    provider.value = stalled
      ? { state: "stalled", message: "Checking the AI providers on this Mac is taking too long." }
      : latest;
    runtime.value = runtimeReply.status === "fulfilled" ? runtimeReply.value : failed(runtimeReply.reason);

    clearTimeout(timer);
    const delay =
      runtime.value.state === "image-building"
        ? IMAGE_BUILD_DELAY
        : provider.value.state === "checking" && CHECKING_DELAY;
    if (delay) timer = setTimeout(() => void refresh(false), pollDelay ?? delay);
  }

  function refresh(check = true): Promise<void> {
    if (check) checkingReads = 0;
    reading ??= read(check).finally(() => {
      reading = null;
    });
    return reading;
  }

  async function prepareImage(): Promise<void> {
    await callOperation(bridge, "runtime.prepareImage");
    await refresh(false);
  }

  async function checkAgain(): Promise<void> {
    await refresh(true);
    await onChecked?.();
  }

  const recoveries: Recoveries = {
    checkAgain: { label: "Check again", run: checkAgain },
    getImage: { label: "Get it now", run: prepareImage },
    buildAgain: { label: "Try the build again", run: prepareImage },
  };
  const described = computed(() => describeReadiness(provider.value, runtime.value, recoveries));

  void refresh(false);

  return {
    /** Whether a prompt can be submitted. */
    submit: computed(() => described.value.submit),
    /** The same for a thread that works in the person's own folder. */
    submitInFolder: computed(() => described.value.submitInFolder),
    notices: computed(() => described.value.notices),
    refresh,
  };
}

/** A provider that is still checking may be the one that turns out ready. */
function readingOf({ state, message, providers }: ProviderStatus): ProviderReading {
  const isChecking = providerDetails(providers).some((provider) => provider.state === "checking");
  return { state: state !== "ready" && isChecking ? "checking" : state, message };
}

function failed(error: unknown) {
  const message = failureMessage(error, "The check failed.");
  const unavailable = error instanceof OperationFailure && error.code === "unavailable";
  return { state: "failed" as const, unavailable, message };
}
