/*
 * Builds the three skill tools of a run from the files in its payload. Each skill gets its fields
 * from the frontmatter of its main file and keeps its files in a map; the tools search, activate
 * and read from that list in memory. Names, descriptions and input schemas come from the shared
 * `skillTools`.
 */
import type { z } from "zod";
import { skillTools } from "#lib/mcp/tools/skills.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import { MAIN_FILE } from "#lib/skills-library/skill.ts";
import { activateRunSkill, readRunSkillFile, searchRunSkills } from "#lib/skills-library/skill-answers.ts";
import { parseSkillFrontmatter } from "#lib/skills-library/skill-frontmatter.ts";
import { skillLines } from "#lib/skills-library/skills-note.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { EngineTool } from "../tool.ts";
import { textResult } from "./toolkit.ts";

/** Lets a model use the skills that came with its run, by the same tools as agents have for those of their thread. */
export function librarySkillTools(given: RunPayload["input"]["librarySkills"] = []): EngineTool[] {
  const skills = given.map(({ slug, files }): Skill => {
    const texts = new Map(files);
    return { slug, ...parseSkillFrontmatter(texts.get(MAIN_FILE) ?? ""), files: texts };
  });
  // Without skills there is nothing to search or read, so no tools are offered.
  if (skills.length === 0) return [];
  return [
    toolOf("skill_search", (query) => searchRunSkills(skills, query)),
    toolOf("skill", ({ name }) => activateRunSkill(skills, name), `\n${skillLines(skills)}`),
    toolOf("skill_read", (query) => readRunSkillFile(skills, query)),
  ];
}

/**
 * `Name` ties each answer function to the input type of its own schema, so a function that expects
 * other fields does not compile.
 */
function toolOf<Name extends keyof typeof skillTools>(
  name: Name,
  answer: (input: z.infer<(typeof skillTools)[Name]["input"]>) => string,
  more = "",
): EngineTool {
  const { description, input } = skillTools[name];
  return {
    name,
    wireName: name,
    description: description + more,
    input,
    changes: false,
    // The cast relies on the caller having checked the input against `input`; nothing is parsed
    // here.
    run: async (asked) => textResult(answer(asked as z.infer<(typeof skillTools)[Name]["input"]>)),
  };
}
