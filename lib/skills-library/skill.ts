import { Refusal } from "#shared/refusal.ts";

/** The file with the instructions, whatever its letter case on the disk. */
export const MAIN_FILE = "SKILL.md";

/** The texts by their path in the skill's folder. An object would move a file named "10" and lose "__proto__". */
export type SkillFiles = ReadonlyMap<string, string>;

/** A folder of instructions for agents. */
export type Skill = {
  /** Names it in prompts and to the tools. */
  slug: string;
  name: string;
  /** By it agents decide whether the skill applies. */
  description: string;
  files: SkillFiles;
};

/** Why a folder or an archive can't become a skill. */
export class SkillImportRefused extends Refusal {}

/** The paths of the files beside the instructions. */
export function supportingFilesOf(files: SkillFiles): string[] {
  return [...files.keys()].filter((path) => path !== MAIN_FILE).sort();
}
