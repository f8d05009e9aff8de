import type { Workplace } from "../artifacts/artifact-tools.ts";
import { placeFolder } from "../workspace/folders/places.ts";
import type { Place } from "../workspace/records.ts";

/** Where an agent works; null while there is no such folder. */
export function workplaceOf(place: Place | null): Workplace | null {
  if (!place) return null;
  // In a sandbox the copy has a place of its own.
  return { root: placeFolder(place), cwd: place.place === "directory" ? place.cwd : "/workspace" };
}
