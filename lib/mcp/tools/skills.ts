/*
 * Describes three tools that find skills, load one and read its files. None has a `call` of its
 * own, so nothing here adds to the arguments, and all three name `text` as the answer's field that
 * holds the document.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * Blanks are cut off before the length is checked, so a name of blanks alone fails.
 */
const skillName = z.string().trim().min(1).max(200);
/**
 * Lines count from 1, so 0 is refused; null passes like a missing value.
 */
const line = z.int().min(1).nullish();

export const skillSearchBody = z.object({
  query: z.string().trim().min(1).max(500),
  skillNames: z.array(z.string().max(200)).max(50).nullish().meta(NOT_TOLD),
  topK: z.int().min(1).max(50).nullish().meta(NOT_TOLD),
});
export const skillActivateBody = z.object({ name: skillName });
export const skillReadFileBody = z.object({
  skillName,
  path: z.string().trim().min(1).max(500),
  startLine: line,
  endLine: line,
});

export const skillTools = {
  skill_search: {
    description: "Finds skills by what they are good for.",
    input: skillSearchBody,
    route: "POST /api/thread-mcp/skill-search",
    changes: "nothing",
    document: "text",
  },
  skill: {
    description: "Loads a skill. Follow it before you answer from memory or from the code alone.",
    input: skillActivateBody,
    route: "POST /api/thread-mcp/skill-activate",
    changes: "nothing",
    document: "text",
  },
  skill_read: {
    description: "Reads a file that a loaded skill names. These files are not in your workspace.",
    input: skillReadFileBody,
    route: "POST /api/thread-mcp/skill-read-file",
    changes: "nothing",
    document: "text",
  },
} satisfies Record<string, ThreadTool>;
