import type { Workplace } from "../artifacts/artifact-tools.ts";
import type { Place } from "../workspace/records.ts";

/** Where an agent works; null while there is no such folder. */
export function workplaceOf(place: Place | null): Workplace | null {
  if (!place) return null;
  // In a sandbox the copy has a place of its own.
  return place.place === "directory"
    ? { root: place.cwd, cwd: place.cwd }
    : { root: place.workspace.hostPath, cwd: "/workspace" };
}
