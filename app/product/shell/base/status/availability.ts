import { type Ref, readonly, ref } from "vue";
import type { Tone } from "#kit/tones.ts";
import type { Destination } from "../navigation/destinations.ts";

type Place = { label: string; to: Destination };

/** A way out of an unavailable state: something to run, or a place to go. */
export type Recovery = { label: string; run: () => unknown } | Place;

/** Whether an action can be taken now, and what hinders it. Against `unsupported` the person can do nothing. */
export type Availability =
  | { state: "ready" }
  | { state: "loading"; message?: string }
  | {
      state: "unavailable";
      reason: "setup-required" | "offline" | "error" | "unsupported";
      message: string;
      recovery?: Recovery;
      /** Where the person learns what to do before the recovery can help. */
      guide?: Place;
    };

export const READY: Availability = Object.freeze({ state: "ready" });

export type AvailabilityNotice = { tone: Tone; live: boolean; message: string; recovery?: Recovery; guide?: Place };

/** What a page says about an availability, or null when there is nothing to say. */
export function availabilityNotice(availability: Availability): AvailabilityNotice | null {
  switch (availability.state) {
    case "ready":
      return null;
    case "loading":
      return availability.message ? { tone: "active", live: true, message: availability.message } : null;
    case "unavailable": {
      const { reason, message, recovery, guide } = availability;
      const tone = reason === "offline" || reason === "error" ? "attention" : "neutral";
      return { tone, live: false, message, ...(recovery && { recovery }), ...(guide && { guide }) };
    }
  }
}

/** Runs one recovery at a time. Its failure is not told here: the availability goes on saying what is wrong. */
export function useRecovery(): { running: Readonly<Ref<boolean>>; run(action: () => unknown): Promise<void> } {
  const running = ref(false);
  return {
    running: readonly(running),
    async run(action) {
      if (running.value) return;
      running.value = true;
      try {
        await action();
      } catch {
      } finally {
        running.value = false;
      }
    },
  };
}
