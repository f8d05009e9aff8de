/*
 * Turns the files of a folder into a skill, or refuses them with a message for the person. The
 * frontmatter of the main file has to give a description; the slug comes from its name or, failing
 * that, from the folder's. The main file is then rewritten to carry the slug, while the shown name
 * stays as declared.
 */
import type { SkillFolder } from "./found-files.ts";
import { MAIN_FILE, type Skill, SkillImportRefused, supportingFilesOf } from "./skill.ts";
import {
  alignSkillFrontmatterName,
  hasFrontmatter,
  parseSkillFrontmatter,
  readSkillFrontmatterName,
} from "./skill-frontmatter.ts";

const SKILL_DESCRIPTION_MAX = 1_024;
const MAX_SKILL_NAME_LENGTH = 64;
const MAX_SHOWN_NAME = 200;
const SKILL_NAME = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** The skill that the files make up, named by its frontmatter or else by its folder. */
export function describeSkillFolder({ files }: Pick<SkillFolder, "files">, folderName: string): Skill {
  const main = files.get(MAIN_FILE)!;
  if (!hasFrontmatter(main))
    throw new SkillImportRefused(
      "SKILL.md has no frontmatter. Start it with a --- block that gives the skill a name and a description.",
    );
  const description = parseSkillFrontmatter(main).description.trim();
  if (!description)
    throw new SkillImportRefused(
      "SKILL.md's frontmatter has no description. Agents use it to decide when the skill applies.",
    );
  if (description.length > SKILL_DESCRIPTION_MAX)
    throw new SkillImportRefused(`SKILL.md's description is longer than ${SKILL_DESCRIPTION_MAX} characters.`);

  const declared = readSkillFrontmatterName(main);
  // A name such as "帽子" leaves an empty slug, so the folder's name is tried next.
  const slug = isSkillName(declared) ? declared : slugOf(declared) || slugOf(folderName);
  if (!slug) throw new SkillImportRefused("Give the skill a name with letters or digits in SKILL.md's frontmatter.");
  return {
    slug,
    name: (declared || slug).slice(0, MAX_SHOWN_NAME),
    description,
    files: new Map([
      [MAIN_FILE, alignSkillFrontmatterName(main, slug)],
      ...supportingFilesOf(files).map((path): [string, string] => [path, files.get(path)!]),
    ]),
  };
}

const isSkillName = (name: string) => name.length <= MAX_SKILL_NAME_LENGTH && SKILL_NAME.test(name);

/** Leaves out what looks like a file's extension, as in "Pdf Tools.old", but not what follows "Node.js". */
function slugOf(name: string): string {
  // "Pdf Tools.old" becomes "pdf-tools". "Node.js tests" becomes "node-js-tests", since a space
  // after the dot keeps the first pattern from matching.
  const words = name
    .trim()
    .toLowerCase()
    .replace(/\.[^./\\\s]*$/, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-/, "");
  // The cut can fall right behind a hyphen, so the one at the end goes only after it.
  return words.slice(0, MAX_SKILL_NAME_LENGTH).replace(/-$/, "");
}
