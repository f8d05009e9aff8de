import { DELEGATION_GUIDE } from "./delegation.ts";
import { BROWSER_GUIDE, DERIVED_STATE_GUIDE, DESKTOP_GUIDE, LOCAL_ENVIRONMENT_SETUP_GUIDE } from "./environment.ts";
import { PRODUCT_HANDBOOK_GUIDE, PRODUCT_HANDBOOK_TOPIC } from "./product-handbook.ts";
import { FEATURE_DESIGN_GUIDE, PROTOTYPE_GUIDE } from "./prototypes.ts";
import { VERTICAL_SLICING_GUIDE } from "./vertical-slices.ts";
import { ARTIFACT_GUIDE, C4_GUIDE, VISUAL_REPLY_GUIDE, WIDGET_GUIDE } from "./visuals.ts";

/** The guides that agents load when the matter arises, by the topics under which their instructions name them. */
export const GUIDES: Readonly<Record<string, string>> = {
  artifacts: ARTIFACT_GUIDE,
  browser: BROWSER_GUIDE,
  c4: C4_GUIDE,
  delegation: DELEGATION_GUIDE,
  "derived-state": DERIVED_STATE_GUIDE,
  desktop: DESKTOP_GUIDE,
  "environment-setup": LOCAL_ENVIRONMENT_SETUP_GUIDE,
  "feature-design": FEATURE_DESIGN_GUIDE,
  prototype: PROTOTYPE_GUIDE,
  [PRODUCT_HANDBOOK_TOPIC]: PRODUCT_HANDBOOK_GUIDE,
  "vertical-slices": VERTICAL_SLICING_GUIDE,
  "visual-replies": VISUAL_REPLY_GUIDE,
  widgets: WIDGET_GUIDE,
};

/** The guide on a topic. Who asks for another topic reads which ones there are. */
export function loadGuidance(topic: string): { topic: string; body: string } {
  const known = Object.hasOwn(GUIDES, topic) ? GUIDES[topic] : undefined;
  return { topic, body: known ?? `There is no guide on "${topic}". Topics: ${Object.keys(GUIDES).join(", ")}.` };
}
