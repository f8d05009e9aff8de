/*
 * Lists the files that fit a pattern, one path a line. `listFiles` does the finding, while the
 * tool fills in the default folder and cuts the answer to a bounded length.
 */
import { z } from "zod";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";
import { listFiles } from "./workspace-files.ts";

const MOST_PATHS = 1_000;

export function globTool({ place }: Toolkit): ToolBody {
  return toolBody({
    description:
      "Finds files by their path, without those that .gitignore leaves out. `*.ts` fits in every folder, `src/**/*.test.ts` only below `src`. " +
      "Gives one path a line. To find something inside files, use Grep.",
    input: z.object({
      pattern: z.string().min(1).describe("As `*.{ts,tsx}` or `docs/**/*.md`."),
      path: z.string().optional().describe("The folder to look in. The whole workspace when left out."),
    }),
    async run({ pattern, path = "." }) {
      const paths = await listFiles(place, path, pattern);
      if (paths.length === 0) return textResult("No file fits.");
      const shown = paths.slice(0, MOST_PATHS);
      // The count is of what was cut: 1,200 paths give 1,000 lines and then `[200 more. Narrow the
      // pattern.]`.
      if (paths.length > MOST_PATHS) shown.push(`[${paths.length - MOST_PATHS} more. Narrow the pattern.]`);
      return textResult(shown.join("\n"));
    },
  });
}
