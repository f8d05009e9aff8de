import { text } from "./texts.ts";

/** The version of the vocabulary that wireframes are written in, and that each of them declares. */
export const TWIRE_FRAME_RUNTIME_VERSION = 1;
/** A persona that holds it brings the guide along. */
export const TWIRE_FRAME_GUIDE_HEADING_PREFIX = "Wireframe vocabulary (runtime v";

const TWIRE_FRAME_AUTHORING_GUIDE_HEADING = `${TWIRE_FRAME_GUIDE_HEADING_PREFIX}${TWIRE_FRAME_RUNTIME_VERSION}):`;

export const TWIRE_FRAME_AUTHORING_GUIDE = text("wireframe-guide", {
  heading: TWIRE_FRAME_AUTHORING_GUIDE_HEADING,
  version: TWIRE_FRAME_RUNTIME_VERSION,
});
export const TWIRE_FRAME_OUTPUT_CONTRACT = text("wireframe-output-contract");

/** Everything that an agent needs to draw wireframes. */
export function wireframeVocabulary(): string {
  return `${TWIRE_FRAME_AUTHORING_GUIDE}\n\n${TWIRE_FRAME_OUTPUT_CONTRACT}`;
}
