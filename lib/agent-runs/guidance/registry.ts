import { DELEGATION_GUIDE } from "./delegation.ts";
import { VERTICAL_SLICING_GUIDE } from "./vertical-slices.ts";

/** The guides that agents load when the matter arises, by the topics under which their instructions name them. */
const GUIDES: Readonly<Record<string, string>> = {
  "vertical-slices": VERTICAL_SLICING_GUIDE,
  delegation: DELEGATION_GUIDE,
};

/** The guide on a topic. Who asks for another topic reads which ones there are. */
export function loadGuidance(topic: string): { topic: string; body: string } {
  const body = GUIDES[topic] ?? `There is no guide on "${topic}". Topics: ${Object.keys(GUIDES).sort().join(", ")}.`;
  return { topic, body };
}
