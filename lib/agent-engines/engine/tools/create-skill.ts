/*
 * Writes instructions given by the model into a new skill file of the project. The name becomes a
 * slug that serves as both folder and header name, and the file goes through the same change path
 * as other edits, so it is noted and announced like them.
 */
import { z } from "zod";
import { applyChange } from "./change-file.ts";
import { toByteText } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const LONGEST_SLUG = 64;

export function createSkillTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      "Saves a way of working as a skill of this project, for agents that come later. Use it when the person asks for it, " +
      "or for something that took effort to find out and will be needed again.",
    input: z.object({
      name: z.string().min(1).max(100).describe("What it is about, in two to five words."),
      description: z.string().min(1).describe("One sentence: what it does and when to use it. Agents choose by it."),
      content: z.string().min(1).describe("The instructions in Markdown, without a header: commands, files, pitfalls."),
    }),
    async run({ name, description, content }, use) {
      const slug = slugOf(name);
      const path = `.agents/skills/${slug}/SKILL.md`;
      // The change below is declared as a creation with nothing before it, which holds only if no
      // file is there.
      if (await kit.place.stat(path)) throw new Error(`${path} exists already. Change it with the file tools.`);
      // The quoted JSON string keeps a colon or quote in the description from breaking the YAML
      // header.
      const header = `---\nname: ${slug}\ndescription: ${JSON.stringify(description)}\n---\n`;
      const text = `${header}\n${content.trim()}\n`;
      await applyChange(kit, { path, before: null, after: toByteText(Buffer.from(text)) }, use);
      return textResult(`Saved as ${path}.`);
    },
  });
}

function slugOf(name: string): string {
  // NFKD parts a letter from its accent, so "Café Menu!" gives "cafe-menu-" here.
  const words = name
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-");
  // Cutting comes before trimming, so a hyphen left at the cut goes too. Runs were already joined,
  // so one hyphen per end is enough.
  const slug = words.slice(0, LONGEST_SLUG).replace(/^-|-$/g, "");
  if (slug === "") throw new Error("The name needs letters or digits.");
  return slug;
}
