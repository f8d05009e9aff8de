import type { Router } from "vue-router";
import { type Destination, destinationPath } from "./destinations.ts";

/** Whether the router has a page for the destination. What has none is offered nowhere. */
export function hasPage(router: Router, destination: Destination): boolean {
  return !router.resolve(destinationPath(destination)).meta["absent"];
}
