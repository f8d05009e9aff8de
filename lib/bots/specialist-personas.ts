import type { ForumAgentSlug } from "#shared/forum-agents/roster.ts";
import { botText } from "./bot-text.ts";

const FORUM_SPECIALIST_COMMON = `\n${botText("forum-specialist-common")}`;

/** Who a specialist is and how it works, by its slug. It opens the prompt when a comment asks one for its opinion. */
export const SPECIALIST_PERSONA_CORES: Readonly<Record<ForumAgentSlug, string>> = {
  researcher: botText("researcher"),
  designer: botText("designer"),
  reviewer: botText("reviewer"),
  writer: botText("writer"),
};

/** The whole persona of a specialist that answers in the forum. */
export function specialistPersona(slug: ForumAgentSlug): string {
  return SPECIALIST_PERSONA_CORES[slug] + FORUM_SPECIALIST_COMMON;
}
