/*
 * Finds code by its shape with ast-grep and puts the rewrites into the files itself. The matches
 * come as one JSON object a line and are grouped by file. Every file is read and its new text
 * worked out before the first one is written, so a file that cannot be read or edited stops the
 * call while all are still as they were.
 */
import { z } from "zod";
import { applyChange, readForEdit } from "./change-file.ts";
import { shellWords } from "./shell-words.ts";
import { formOf } from "./text-file.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";
import { kindOf } from "./workspace-files.ts";

/**
 * The offsets count bytes from the start of the file, not characters.
 */
const matchSchema = z.object({
  file: z.string(),
  range: z.object({ byteOffset: z.object({ start: z.int(), end: z.int() }) }),
  replacement: z.string(),
});
type Match = z.infer<typeof matchSchema>;

export function structuralEditTool(kit: Toolkit): ToolBody {
  return toolBody({
    description:
      "Rewrites every piece of code that has a given shape, in one file or many: for a changed call, a renamed option, a replaced idiom. " +
      "In the pattern, `$NAME` stands for one expression and `$$$NAME` for any number of them; use the same names in `rewrite`. " +
      "`assert_equal($A, $B)` with `assert $A == $B` is an example. The layout of the code does not matter.",
    input: z.object({
      pattern: z.string().min(1).describe("Code of the language, whole enough to be read alone."),
      rewrite: z.string().describe("The code to put in its place."),
      language: z
        .string()
        .regex(/^[\w+#-]+$/)
        .describe("As `typescript`, `tsx`, `python`, `go` or `rust`."),
      paths: z
        .array(z.string().min(1))
        .min(1)
        .optional()
        .describe("Files and folders. The whole workspace when left out."),
    }),
    async run({ pattern, rewrite, language, paths = ["."] }, use) {
      // The answer is not used. The call is here so that a path it throws for ends the tool before
      // ast-grep starts.
      for (const path of paths) await kindOf(kit.place, path);
      const words = [
        "run",
        "--pattern",
        pattern,
        "--rewrite",
        rewrite,
        "--lang",
        language,
        "--json=stream",
        "--",
        ...paths,
      ];
      // Each word is quoted, so the shell leaves `$NAME` in a pattern alone. The "--" before the
      // paths keeps one that begins with a dash from being read as an option.
      const { exitCode, stdout, stderr } = await kit.place.run(`ast-grep ${shellWords(...words)}`, {
        cwd: kit.place.folder,
        signal: use.signal,
      });
      const output = Buffer.from(stdout).toString();
      // It gives 1 when nothing fits.
      if (exitCode !== 0 && exitCode !== 1)
        throw new Error(Buffer.from(stderr).toString().trim() || "ast-grep failed.");
      // The output ends with a line break, and the empty piece after it is no JSON, so it is
      // filtered out.
      const matches = output
        .split("\n")
        .filter(Boolean)
        .map((line) => matchSchema.parse(JSON.parse(line)));
      if (matches.length === 0) return textResult("No code has this shape.");

      const files = Map.groupBy(matches, ({ file }) => file);
      const changes = [];
      for (const [path, found] of files) {
        const before = await readForEdit(kit, path);
        changes.push({ path, before, after: rewritten(before, found) });
      }
      for (const change of changes) await applyChange(kit, change, use);
      const lines = [...files].map(([path, found]) => `${path}: ${found.length}`);
      return textResult(`Changed places by file:\n${lines.join("\n")}`);
    },
  });
}

/** From the end, so that nothing is copied twice. One match inside another is left to a second call. */
function rewritten(file: string, matches: Match[]): string {
  // Byte offsets are used below as positions in the string, so `file` must hold one character for
  // each byte, and `write` has to bring a replacement into the same form.
  const { write } = formOf(file);
  // What the file becomes after `from`.
  let text = "";
  let from = file.length;
  const ordered = matches.map(({ range, replacement }) => ({ ...range.byteOffset, replacement }));
  for (const { start, end, replacement } of ordered.sort((a, b) => b.start - a.start)) {
    // Of matches at 0 to 20 and 5 to 10 the inner one comes first and sets `from` to 5. The outer
    // one ends at 20, beyond that, and is skipped.
    if (end > from) continue;
    // In "foo(1);foo(2)" the match at 7 to 13 gives "bar(2)". The one at 0 to 6 then puts "bar(1)"
    // and the ";" between them in front.
    text = write(replacement) + file.slice(end, from) + text;
    from = start;
  }
  return file.slice(0, from) + text;
}
