/*
 * Keeps a list of projects to choose from beside a state that tells whether it can be used. Both
 * are handed out read-only, so refresh() is the one way to change them: it runs the given loader
 * and writes the outcome into both.
 */
import { type Ref, shallowReadonly, shallowRef } from "vue";
import { type Availability, READY } from "../../base/status/availability.ts";
import { failureMessage } from "../../base/status/failure-message.ts";

export type ProjectOption = {
  id: string;
  label: string;
  /** The project's folder. */
  detail: string;
  isDefault: boolean;
};

export type ProjectOptions = {
  options: Readonly<Ref<readonly ProjectOption[]>>;
  availability: Readonly<Ref<Availability>>;
  refresh(options?: { signal?: AbortSignal | undefined }): Promise<void>;
};

/** The projects to choose from. Nothing is loaded until someone asks. */
export function createProjectOptions(load: (signal?: AbortSignal) => Promise<ProjectOption[]>): ProjectOptions {
  const options = shallowRef<readonly ProjectOption[]>([]);
  const availability = shallowRef<Availability>({ state: "loading", message: "Loading projects…" });
  let running: Promise<void> | null = null;

  async function read(signal?: AbortSignal): Promise<void> {
    try {
      // Set before the state, so whoever reads "ready" finds the new list in place.
      options.value = await load(signal);
      availability.value = READY;
    } catch (error) {
      if (signal?.aborted) return; // nobody waits for the answer: that tells nothing of the projects
      const message = failureMessage(error, "Could not load projects.");
      // The options are left alone: a list loaded earlier stays usable after a failure.
      availability.value = { state: "unavailable", reason: "error", message };
    }
  }

  return {
    options: shallowReadonly(options),
    availability: shallowReadonly(availability),
    refresh({ signal } = {}) {
      // Calls made during a load share its promise, and the loader gets the signal of the first
      // caller. Clearing the field afterwards lets the next call load again.
      running ??= read(signal).finally(() => {
        running = null;
      });
      return running;
    },
  };
}
