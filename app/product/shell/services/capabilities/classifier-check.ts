/*
 * Derives the Auto mode's availability from the shared classifier record, and computes it anew
 * when that record changes.
 */
import { type ComputedRef, computed } from "vue";
import type { Availability } from "../../base/status/availability.ts";
import type { ProviderSources } from "../providers/provider-sources.ts";

/** Whether the mode can be picked for each prompt, which takes a classifier. */
export function createClassifierCheck(sources: ProviderSources): ComputedRef<Availability> {
  return computed(() => {
    const { state, value, message } = sources.classifier.value;
    const recovery = sources.recoveryFor("check");
    // A value that was read wins over the state: an error counts only while there is no value.
    if (!value) {
      return state === "error"
        ? { state: "unavailable", reason: "error", message, recovery }
        : { state: "loading", message: "Checking the classifier…" };
    }
    // Comes before the general case, which looks at the availability alone and would miss that no
    // model is chosen.
    if (value.availability.state === "ready" && !value.selection) {
      const choose = "Choose a classifier model in setup to use Auto.";
      return { state: "unavailable", reason: "setup-required", message: choose, recovery };
    }
    return sources.availability(value.availability);
  });
}
