import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { temporaryFolder } from "#test/temporary-folder.ts";

/** A login shell whose start-up files do this before anything is asked of it. */
export async function withShell(startUp: string) {
  const home = await temporaryFolder();
  const shell = join(home, "shell");
  await writeFile(shell, `#!/bin/sh\necho started >> "$HOME/starts"\n${startUp}\neval "$2"\n`);
  await chmod(shell, 0o700);
  return { HOME: home, SHELL: shell, SECRET_OF_THE_APP: "1" };
}
