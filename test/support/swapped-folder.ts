import { spawn } from "node:child_process";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "./temporary-folder.ts";

/** Adds `a/b/page.html` to a copy, where a program goes on swapping `a/b` for a link to a folder outside. */
export async function addSwappedFolder(root: string): Promise<void> {
  const outside = await temporaryFolder();
  await mkdir(join(root, "a/b"), { recursive: true });
  await writeFile(join(root, "a/b/page.html"), "needle inside");
  await writeFile(join(outside, "page.html"), "needle outside");
  await symlink(outside, join(root, "link"));
  const swapping = `const { renameSync } = require("fs");
    for (;;) for (const [from, to] of [["a/b", "kept"], ["link", "a/b"], ["a/b", "link"], ["kept", "a/b"]])
      renameSync(from, to);`;
  const program = spawn(process.execPath, ["-e", swapping], { cwd: root, stdio: "ignore" });
  onTestFinished(() => void program.kill());
}
