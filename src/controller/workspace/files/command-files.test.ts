/*
 * Builds two real folders, one a root with two repositories and one outside it, and compares the
 * whole list that readCommandFiles returns, order included.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { readCommandFiles } from "./command-files.ts";

test("repositories offer the prompts that they keep as files, and nothing from outside", async () => {
  const root = await temporaryFolder();
  const outside = await temporaryFolder();
  const files = {
    [join(outside, "secret.md")]: "Secret",
    [join(root, ".agents/commands/fix.md")]: "\n# Fix the issue\n\nStep by step.",
    [join(root, ".claude/commands/fix.md")]: "Another one.",
    [join(root, ".claude/commands/git/tidy.md")]: "---\ndescription: Tidies: all of it\n---\nTidy up.",
    [join(root, ".claude/commands/notes.txt")]: "No command.",
    [join(root, ".claude/commands/huge.md")]: "x".repeat(40_000),
    [join(root, "web/.claude/commands/ship.md")]: "Ship it.",
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }
  // Both links lead to a Markdown file that could be read, so a reader that followed them would
  // add an entry to the list.
  await symlink(join(outside, "secret.md"), join(root, ".claude/commands/link.md"));
  await symlink(outside, join(root, ".claude/commands/linked"));
  await symlink(outside, join(root, ".tarn"));
  const repositories = [
    { dir: ".", name: "shop" },
    { dir: "web", name: "web" },
  ];
  // The .agents folder comes before .claude, so its "fix" holds and "Another one." is dropped. The
  // 40,000 characters of huge.md exceed the limit of 32,000 bytes, and notes.txt has the wrong
  // ending. Paths count from the repository, so that of "ship" lacks "web/".
  expect(await readCommandFiles(root, repositories)).toEqual([
    { name: "fix", description: "Fix the issue", path: ".agents/commands/fix.md", repository: "shop" },
    { name: "git:tidy", description: "Tidies: all of it", path: ".claude/commands/git/tidy.md", repository: "shop" },
    { name: "ship", description: "Ship it.", path: ".claude/commands/ship.md", repository: "web" },
  ]);
});
