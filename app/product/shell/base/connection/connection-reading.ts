/*
 * Maps each state of the controller to a word, a tone and a live flag. The Record type makes a
 * state without a reading a type error.
 */
import type { ControllerStatus } from "#ipc/controller-status.ts";

type Reading = { word: string; tone: "success" | "active" | "danger"; live: boolean };

const readings: Record<ControllerStatus["state"], Reading> = {
  starting: { word: "Starting", tone: "active", live: true },
  connected: { word: "Connected", tone: "success", live: false },
  recovering: { word: "Reconnecting", tone: "active", live: true },
  disconnected: { word: "Disconnected", tone: "danger", live: false },
};

/** The connection in a word and a mark. */
export function connectionReading(state: ControllerStatus["state"]): Reading {
  return readings[state];
}
