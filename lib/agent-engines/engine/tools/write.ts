/*
 * Gives the agent a tool that creates a file or replaces a whole one. An existing file must be
 * among those the toolkit has seen; its present text is then read and goes to applyChange together
 * with the new one.
 */
import { z } from "zod";
import { applyChange, readForEdit } from "./change-file.ts";
import { asReplacement } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

export function writeTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      "Writes a whole file: a new one, with its folders, or one in the place of an existing file, which you must have read before. " +
      "To change parts of a file, use Edit instead.",
    input: z.object({
      path: z.string().min(1).describe("Relative to the workspace folder, or absolute."),
      content: z.string().describe("All that the file is to hold."),
    }),
    async run({ path, content }, use) {
      const exists = (await kit.place.stat(path)) !== null;
      if (exists && !kit.seen.has(path)) throw new Error(`${path} exists already. Read it before you replace it.`);
      const before = exists ? await readForEdit(kit, path) : null;
      // For a new file before stays null, while asReplacement, which needs a text, gets an empty
      // one.
      await applyChange(kit, { path, before, after: asReplacement(before ?? "", content) }, use);
      return textResult(`${exists ? "Replaced" : "Created"} ${path}.`);
    },
  });
}
