/*
 * Builds three POST routes that search, activate and read skills. Each parses its body first, then
 * asks skillsOf for the caller's skills, so the list is looked up anew on each request and no
 * state is kept here. The list goes with the parsed input to a library function, and what that
 * returns is sent back as text.
 */
import { skillActivateBody, skillReadFileBody, skillSearchBody } from "#lib/mcp/tools/skills.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import { activateRunSkill, readRunSkillFile, searchRunSkills } from "#lib/skills-library/skill-answers.ts";
import type { Caller } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/** Lets agents find, load and read the skills of their run. */
export function skillRoutes(skillsOf: (caller: Caller) => readonly Skill[]): Route[] {
  return [
    toolRoute("POST /api/thread-mcp/skill-search", (caller, body) => {
      const query = parseBody(skillSearchBody, body);
      return { text: searchRunSkills(skillsOf(caller), query) };
    }),
    toolRoute("POST /api/thread-mcp/skill-activate", (caller, body) => {
      const { name } = parseBody(skillActivateBody, body);
      return { text: activateRunSkill(skillsOf(caller), name) };
    }),
    toolRoute("POST /api/thread-mcp/skill-read-file", (caller, body) => {
      const query = parseBody(skillReadFileBody, body);
      return { text: readRunSkillFile(skillsOf(caller), query) };
    }),
  ];
}
