/*
 * Holds the prompt sections on repositories, and the tests that decide whether two of them are
 * needed.
 */
import { text } from "./texts.ts";

const REPOSITORY_INSTRUCTION_DISCOVERY = text("instruction-discovery");
/**
 * Must match the heading inside the stored discovery text, or a second pass would add the section
 * again.
 */
const DISCOVERY_HEADING = "Repository instruction files:";
const TWIRE_FENCE_MARKER = "type=twireframe";

export const PROJECT_REPOSITORY_ACCESS = text("repository-access");
export const BUILDING_FROM_WIREFRAMES = text("building-from-wireframes");
export const DATABASE_SCHEMA_CHANGES = text("schema-changes");

/** Tells an agent which files of a repository instruct it, unless the prompt does so already. */
export function appendRepositoryInstructionDiscoveryPrompt(systemPrompt: string): string {
  return systemPrompt.includes(DISCOVERY_HEADING)
    ? systemPrompt
    : `${systemPrompt}\n\n${REPOSITORY_INSTRUCTION_DISCOVERY}`;
}

export function textsContainTwireframe(texts: readonly (string | null | undefined)[]): boolean {
  // A plain search for the marker, so a mention outside a fence counts too. Missing texts are
  // passed over.
  return texts.some((text) => text?.includes(TWIRE_FENCE_MARKER));
}
