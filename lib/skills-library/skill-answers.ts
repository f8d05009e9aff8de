/*
 * Turns what an agent asks of a run's skills into text: search results, a skill's instructions or
 * one of its files. Nothing found or a bad path is answered with a sentence instead of an error,
 * often with a hint for the next try. Loading and reading find the skill by its exact slug or
 * name, and only a failed load falls back on the search for near names.
 */
import { type FoundSkill, type SkillQuery, searchSkills } from "./search-skills.ts";
import { MAIN_FILE, type Skill, supportingFilesOf } from "./skill.ts";
import { stripFrontmatter } from "./skill-frontmatter.ts";

const MAX_PREVIEW = 240;

export type SkillFileQuery = {
  skillName: string;
  path: string;
  startLine?: number | null | undefined;
  endLine?: number | null | undefined;
};

/** Tells which of the run's skills fit. */
export function searchRunSkills(skills: readonly Skill[], query: SkillQuery): string {
  const found = searchSkills(skills, query);
  return found.length > 0 ? found.map(resultText).join("\n\n") : "No results found.";
}

/** The skill's instructions, with the files that come with them. */
export function activateRunSkill(skills: readonly Skill[], name: string): string {
  const skill = findSkill(skills, name);
  if (!skill) {
    const near = searchSkills(skills, { query: name, topK: 3 }).map((found) => found.skill.slug);
    const hint = near.length > 0 ? `Did you mean: ${near.join(", ")}?` : "Use skill_search to find available skills.";
    return `Skill "${name}" not found. ${hint}`;
  }
  const instructions = stripFrontmatter(skill.files.get(MAIN_FILE) ?? "");
  const others = supportingFilesOf(skill.files);
  if (others.length === 0) return instructions;
  return `${instructions}\n\n## Supporting files\n${others.map((path) => `- ${path}`).join("\n")}`;
}

/** A skill's file, or some of its lines. */
export function readRunSkillFile(skills: readonly Skill[], query: SkillFileQuery): string {
  const { skillName, startLine, endLine } = query;
  const path = query.path.trim().replaceAll("\\", "/");
  // Backslashes are slashes by now, so one check covers both styles. An absolute path such as
  // "/etc/hosts" is refused for its empty first part, as is a doubled slash.
  if (path.includes("\0") || path.split("/").some((part) => ["", ".", ".."].includes(part)))
    return `Invalid skill file path: "${query.path}".`;
  const skill = findSkill(skills, skillName);
  if (!skill) return `Skill "${skillName}" not found. Use skill_search to find available skills.`;
  // The files are a Map, so "constructor" finds nothing unless a file has that name.
  const text = skill.files.get(path);
  if (text === undefined) {
    const others = supportingFilesOf(skill.files);
    const hint = others.length > 0 ? ` Available files: ${others.join(", ")}` : "";
    return `File "${path}" not found in skill "${skillName}".${hint}`;
  }
  if (!startLine && !endLine) return text;
  const start = startLine ?? 1;
  return text
    .split("\n")
    .slice(start - 1, endLine ? Math.max(start, endLine) : undefined)
    .join("\n");
}

function resultText({ skill, score }: FoundSkill): string {
  const preview = `${skill.name}. ${skill.description}`;
  // The three dots count towards the limit, hence 237 characters of text.
  const shown = preview.length > MAX_PREVIEW ? `${preview.slice(0, MAX_PREVIEW - 3)}...` : preview;
  return `[${skill.slug}] (score: ${score.toFixed(2)})\n${shown}`;
}

function findSkill(skills: readonly Skill[], identifier: string): Skill | undefined {
  const wanted = identifier.trim().toLowerCase();
  // The first skill in the list wins, be it by slug or by name.
  return skills.find(({ slug, name }) => slug.toLowerCase() === wanted || name.toLowerCase() === wanted);
}
