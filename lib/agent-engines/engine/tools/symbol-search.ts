/*
 * Answers where a name is defined and used, in two passes: a text search picks files that could
 * hold the name, then a parser for the language checks the hits in them. The query is narrowed to
 * its last name and searched for exactly, then more loosely if that gave no definition. Both
 * searches go through one helper that finds, orders, reads and parses the files, and the places
 * end up in two capped lists. The parsers are opened on first use and shared by later calls.
 */
import { z } from "zod";
import { hostTreeSitterWasmDir } from "../../host-tools.ts";
import { type SymbolPlace, Symbols } from "./symbols.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";
import { type Found, readFiles, searchFiles } from "./workspace-files.ts";

const MOST_FILES = 150;
const MOST_PLACES = 100;
const MOST_BYTES = 2 * 1_024 * 1_024;
/** Where a line looks like it defines something, its file is worth reading first. */
const DEFINITION = /\b(?:class|function|def|func|fn|interface|type|struct|enum|trait|const|let|var|module|namespace)\b/;

type FoundSymbol = SymbolPlace & { path: string };

export function symbolSearchTool(kit: Toolkit): ToolBody {
  let symbols: Promise<Symbols> | undefined;
  return toolBody({
    description:
      "Finds where a function, class, type, method or variable is defined and where it is used, by reading the code: comments and strings do not count. " +
      "Better than Grep for a name in source code. When no symbol has the name, it gives definitions whose names contain it.",
    input: z.object({
      query: z.string().min(1).describe("The name, as `parseConfig` or `Config.parse`."),
      path: z.string().optional().describe("The folder or file to search. The whole workspace when left out."),
      kind: z.enum(["definition", "reference"]).optional().describe("Only these. Both when left out."),
    }),
    async run({ query, path = ".", kind }) {
      // `Config.parse(text)` loses everything from the bracket on, and the last run of name
      // characters is `parse`. A query such as `a+` ends in none and is refused.
      const [name] = /[\p{L}\p{N}_$]+$/u.exec(query.replace(/\(.*$/, "").trim()) ?? [];
      if (!name) throw new Error(`${query} is no name.`);
      const folder = hostTreeSitterWasmDir(kit.environment);
      if (!folder) throw new Error("The parsers are missing. Use Grep instead.");
      symbols ??= Symbols.open(folder);
      // `$` is the one character of such a name that means something in a pattern.
      const word = name.replaceAll("$", "\\$");

      let found = await find(kit, await symbols, path, `(?<![\\w$])${word}(?![\\w$])`, "");
      if (kind !== "reference" && !found.some(({ isDefinition }) => isDefinition)) {
        const similar = await find(kit, await symbols, path, `[\\w$]*${word}[\\w$]*`, "i");
        // References stay those of the exact name; the looser search adds definitions alone.
        found = found.concat(similar.filter((place) => place.isDefinition));
      }
      const sections = [
        kind !== "reference" &&
          describe(
            "Definitions",
            found.filter((place) => place.isDefinition),
          ),
        kind !== "definition" &&
          describe(
            "References",
            found.filter((place) => !place.isDefinition),
          ),
      ];
      return textResult(sections.filter(Boolean).join("\n\n") || `No symbol is called ${name}.`);
    },
  });
}

async function find(
  { place }: Toolkit,
  symbols: Symbols,
  path: string,
  pattern: string,
  flags: string,
): Promise<FoundSymbol[]> {
  // The text search takes its flag inside the pattern, as `(?i)`, while the `RegExp` below takes
  // it apart. Both must fit the same names, or files are read in vain.
  const search = { pattern: `${flags && `(?${flags})`}${pattern}`, path, mostBytes: MOST_BYTES };
  const files = filesWorthReading(await searchFiles(place, search));
  const sources = await readFiles(place, files);
  const found: FoundSymbol[] = [];
  for (const [index, file] of files.entries())
    for (const symbol of await symbols.find(file, sources[index]!, new RegExp(pattern, `g${flags}`)))
      found.push({ path: file, ...symbol });
  return found.sort((a, b) => (a.path < b.path ? -1 : a.path > b.path ? 1 : a.line - b.line));
}

function filesWorthReading({ matches }: Found): string[] {
  const known = matches.filter(({ path }) => Symbols.knows(path));
  const first = known.filter(({ text }) => DEFINITION.test(text));
  // A set keeps the first position of a path, so files with a line like a definition are the last
  // to fall to the limit.
  return [...new Set([...first, ...known].map(({ path }) => path))].slice(0, MOST_FILES);
}

function describe(title: string, places: FoundSymbol[]): string {
  if (places.length === 0) return "";
  // Two uses on one line give the same entry and count once. Of 130 entries 100 are shown, then
  // `[30 more]`.
  const lines = [...new Set(places.map(({ path, line, text }) => `${path}:${line}: ${text.slice(0, 200)}`))];
  const more = lines.length > MOST_PLACES ? [`[${lines.length - MOST_PLACES} more]`] : [];
  return [`${title}:`, ...lines.slice(0, MOST_PLACES), ...more].join("\n");
}
