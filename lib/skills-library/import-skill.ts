import { stat } from "node:fs/promises";
import { basename } from "node:path";
import { describeSkillFolder } from "./describe-skill-folder.ts";
import { readSkillArchive } from "./read-skill-archive.ts";
import { readSkillFolder } from "./read-skill-folder.ts";
import type { Skill } from "./skill.ts";

/** Reads the skill in a folder or a zip archive, and tells which files were left out. */
export async function importSkill(path: string): Promise<{ skill: Skill; skipped: string[] }> {
  const isArchive = /\.zip$/i.test(path) && (await stat(path).catch(() => null))?.isFile();
  const folder = await (isArchive ? readSkillArchive(path) : readSkillFolder(path));
  return { skill: describeSkillFolder(folder, basename(path)), skipped: folder.skipped };
}
