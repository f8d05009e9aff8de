/*
 * Turns a list of paths, or the files changed so far, into lines of errors and warnings. The paths
 * are grouped by the language server that fits their extension. For each group the program is
 * looked up first, and only then is a server started, or a running one reused, to check the whole
 * group at once. The servers stay in a map shared by the calls of one tool, and a deferred step
 * ends them together.
 */
import { z } from "zod";
import { type Diagnostic, LanguageServer } from "./language-server.ts";
import { type LanguageServerKind, languageServerFor, SERVER_PATH } from "./language-servers.ts";
import { shellWords } from "./shell-words.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const MOST_FILES = 50;
/**
 * Other severities have no entry here, so `describe` drops them: a diagnostic of severity 3 gives
 * no line.
 */
const SEVERITIES: Record<number, string> = { 1: "error", 2: "warning" };

export function diagnoseTool(kit: Toolkit): ToolBody {
  const { place, seen, ending, payload } = kit;
  const readOnly = payload.input.mode !== "implementing";
  // The key is the kind object itself, which works because `languageServerFor` hands out the same
  // objects each time.
  const servers = new Map<LanguageServerKind, LanguageServer>();
  ending.defer(async () => void (await Promise.all([...servers.values()].map((server) => server.end()))));

  const serverOf = (kind: LanguageServerKind) => {
    const running = servers.get(kind);
    if (running && !running.hasEnded) return running;
    const server = new LanguageServer({ place, kind, readOnly });
    servers.set(kind, server);
    return server;
  };

  return toolBody({
    description:
      "Gives the errors and warnings that the language servers of the project find in files: wrong types, unknown names, syntax. " +
      "Call it after a change, before the slower tests. The first call takes longest.",
    input: z.object({
      paths: z
        .array(z.string().min(1))
        .min(1)
        .max(MOST_FILES)
        .optional()
        .describe("The files. Those that you changed when left out."),
    }),
    // The end of the list is taken, so with 60 changed files the first 10 are left out and the
    // limit holds for the default too.
    async run({ paths = seen.changed.slice(-MOST_FILES) }, { signal }) {
      if (paths.length === 0) throw new Error("You have changed no file yet. Name the files to look at.");
      const byKind = Map.groupBy(paths, languageServerFor);
      const lines: string[] = [];
      for (const [kind, files] of byKind) {
        // Paths whose extension fits no server are grouped under undefined.
        if (!kind) lines.push(`There is no language server for ${files.join(", ")}.`);
        else if (!(await isInstalled(kit, kind)))
          lines.push(
            `${programOf(kind)} is not installed here, so ${files.join(", ")} went unchecked. Run the project's own check instead.`,
          );
        else
          for (const [path, found] of await serverOf(kind).check(files, signal)) lines.push(...describe(path, found));
      }
      return textResult(lines.join("\n") || `No errors or warnings in ${paths.join(", ")}.`);
    },
  });
}

const programOf = ({ command }: LanguageServerKind) => command.split(" ", 1)[0]!;

async function isInstalled({ place }: Toolkit, kind: LanguageServerKind): Promise<boolean> {
  const look = `${SERVER_PATH}; command -v ${shellWords(programOf(kind))}`;
  return (await place.run(look, { cwd: place.folder })).exitCode === 0;
}

function describe(path: string, found: Diagnostic[]): string[] {
  return found.flatMap(({ range: { start }, severity = 1, message, source }) => {
    const level = SEVERITIES[severity];
    return level
      ? [`${path}:${start.line + 1}:${start.character + 1}: ${level}: ${message}${source ? ` (${source})` : ""}`]
      : [];
  });
}
