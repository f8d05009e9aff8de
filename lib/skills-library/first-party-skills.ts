/*
 * Builds the built-in skills once, as the module loads, each from the text named after its slug
 * and that text's frontmatter.
 */
import { promptText } from "#lib/prompt-text.ts";
import { MAIN_FILE, type Skill } from "./skill.ts";
import { parseSkillFrontmatter } from "./skill-frontmatter.ts";

/** The skills that ship with the application. */
export const FIRST_PARTY_SKILLS: readonly Skill[] = ["unique-design"].map((slug) => {
  const text = promptText(`skills-library/texts/${slug}.md`);
  return { slug, ...parseSkillFrontmatter(text), files: new Map([[MAIN_FILE, text]]) };
});
