import { promptText } from "#lib/prompt-text.ts";
import type { Skill } from "./skill.ts";

const SKILLS_NOTE_MAX_ENTRIES = 20;
const SKILLS_NOTE_MAX_DESCRIPTION = 200;

/** Reminds an agent of the skills that it can load. */
export function buildSkillToolsNote(skills: readonly Skill[]): string {
  return promptText("skills-library/texts/skills-note.md", { skills: skillLines(skills) });
}

/** The skills with what each is for. A long list ends with the way to the rest. */
export function skillLines(skills: readonly Skill[]): string {
  const lines = skills.slice(0, SKILLS_NOTE_MAX_ENTRIES).map(({ name, description }) => {
    const words = description.replace(/\s+/g, " ");
    const shown =
      words.length > SKILLS_NOTE_MAX_DESCRIPTION ? `${words.slice(0, SKILLS_NOTE_MAX_DESCRIPTION - 1)}…` : words;
    return `- ${name}${shown && ` — ${shown}`}`;
  });
  const more = skills.length - lines.length;
  if (more > 0) lines.push(`- …and ${more} more (find them with \`skill_search\`)`);
  return lines.join("\n");
}
