/*
 * Keeps one usage reading for a component, with its loading and error state. A read starts at
 * setup, when the reason for waiting changes, and when the window gains focus; callers can also
 * call `refresh` themselves.
 */
import { useEventListener } from "@vueuse/core";
import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import type { createSubscriptionUsageService } from "../../shell/services/providers/subscription-usage.ts";

type UsageService = ReturnType<typeof createSubscriptionUsageService>;

/** Reads what is used of a subscription when it comes into view, and whenever the person comes back to the window. */
export function useUsageReading<Usage>(read: (service: UsageService) => Promise<Usage>) {
  const capability = useProductServices().capabilities.use("transcript.subscriptionUsage", { kind: "app" });
  const usage = shallowRef<Usage | null>(null);
  const loading = ref(false);
  const error = ref<string | null>(null);
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  async function refresh(): Promise<void> {
    // One read at a time: a focus event during a read is dropped, not queued.
    if (loading.value || gone || !capability.supported || capability.availability.value.state !== "ready") return;
    loading.value = true;
    error.value = null;
    try {
      const current = await read(capability.service);
      // An answer that arrives after the scope has ended is thrown away. A failed read keeps the
      // earlier usage beside the error.
      if (!gone) usage.value = current;
    } catch (reason) {
      error.value = failureMessage(reason, "Could not read the usage. Try again.");
    }
    loading.value = false;
  }

  const waitsFor = computed(() => {
    // Null also comes back when the capability is unsupported, so callers must look at `supported`
    // too.
    if (!capability.supported || capability.availability.value.state === "ready") return null;
    return capability.availability.value.message ?? "Loading subscription usage…";
  });
  // `immediate` makes the first read; turning ready changes the message to null and reads again.
  watch(waitsFor, () => void refresh(), { immediate: true });
  useEventListener(window, "focus", () => {
    if (!document.hidden) void refresh();
  });
  return {
    supported: capability.supported,
    usage,
    loading,
    error,
    /** Why nothing can be read now, or null. */
    waitsFor,
    refresh,
  };
}
