import { botText } from "./bot-text.ts";

const FORUM_SPECIALIST_COMMON = `\n${botText("forum-specialist-common")}`;

/** Who a specialist is and how it works, by its slug. It opens the prompt when a comment asks one for its opinion. */
export const SPECIALIST_PERSONA_CORES = Object.freeze({
  researcher: botText("researcher"),
  designer: botText("designer"),
  reviewer: botText("reviewer"),
  writer: botText("writer"),
});

export type SpecialistSlug = keyof typeof SPECIALIST_PERSONA_CORES;

export function isSpecialist(slug: string | undefined): slug is SpecialistSlug {
  return slug !== undefined && Object.hasOwn(SPECIALIST_PERSONA_CORES, slug);
}

/** The whole persona of a specialist that answers in the forum. */
export function specialistPersona(slug: SpecialistSlug): string {
  return SPECIALIST_PERSONA_CORES[slug] + FORUM_SPECIALIST_COMMON;
}
