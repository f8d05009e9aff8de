/*
 * Searches file contents and gives each match as `path:line:text`. `searchFiles` does the search
 * within a limit of bytes, and the tool turns its matches into lines and says when they are not
 * all.
 */
import { z } from "zod";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";
import { searchFiles } from "./workspace-files.ts";

const MOST_BYTES = 40 * 1_024;

export function grepTool({ place }: Toolkit): ToolBody {
  return toolBody({
    description:
      "Searches the contents of files, without those that .gitignore leaves out. Gives `path:line:text` for each line with a match. " +
      "The pattern is a regular expression: escape brackets and dots that you mean literally, and begin with (?i) to ignore case.",
    input: z.object({
      pattern: z.string().min(1).describe("As `function \\w+Handler\\(`."),
      path: z.string().optional().describe("The folder or file to search. The whole workspace when left out."),
      glob: z.string().min(1).optional().describe("Searches only files that fit this pattern, as `*.py`."),
    }),
    async run({ pattern, path = ".", glob }) {
      // The limit goes into the search itself, so nothing is cut here; `isComplete` is the only
      // sign that matches are left out.
      const { matches, isComplete } = await searchFiles(place, { pattern, path, glob, mostBytes: MOST_BYTES });
      if (matches.length === 0) return textResult("Nothing found.");
      const lines = matches.map((match) => `${match.path}:${match.line}:${match.text}`);
      if (!isComplete) lines.push("[There is more. Narrow the search.]");
      return textResult(lines.join("\n"));
    },
  });
}
