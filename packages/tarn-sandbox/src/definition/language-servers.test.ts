/*
 * Runs the install commands of language servers in a real shell, with a temporary folder as home
 * and small scripts as package managers. The scripts note their arguments in a file, so the tests
 * can tell whether a command installed something or found it in place.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import {
  isInstallableWorkspaceLanguageServerId,
  RUBY_LSP_VERSION,
  workspaceLanguageServerInstallRecipe,
} from "./language-servers.ts";

/** A machine that has no more than the programs given. */
async function machine(programs: Record<string, string>) {
  const folder = await temporaryFolder();
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
  }
  // The folder comes first, so its scripts win, and the system's folders supply the usual shell
  // tools.
  const env = { HOME: folder, PATH: `${folder}:/usr/bin:/bin` };
  // The second "sh" becomes `$0`, so that `args` start at `$1`. A command that fails throws, so
  // each run also proves success.
  const run = (command: string, ...args: string[]) =>
    execFileSync("sh", ["-c", command, "sh", ...args], { env, encoding: "utf8" });
  const calls = () => readFileSync(join(folder, "calls"), "utf8").trim().split("\n");
  return { folder, run, calls };
}

test("a language server from the package set is installed where it is missing", async () => {
  const { command } = workspaceLanguageServerInstallRecipe("svelte");
  // `gopls` is there already, so the recipe for Go must not add a call.
  const { run, calls } = await machine({ "nix-env": 'echo "$@" >> "$HOME/calls"', gopls: "" });
  run(command);
  run(workspaceLanguageServerInstallRecipe("go").command);
  expect(calls()).toEqual(["-iA nixpkgs.svelte-language-server"]);
  // Each plain object inherits `toString`, so a careless lookup by key would accept it.
  expect(isInstallableWorkspaceLanguageServerId("toString")).toBe(false);
});

test("Ruby's server is installed once for each version, and starts with its own gems", async () => {
  const { command } = workspaceLanguageServerInstallRecipe("ruby");
  // This `gem` skips to the folder after `--bindir` and writes a server there that prints its gem
  // variables and arguments.
  const { folder, run, calls } = await machine({
    gem: `echo "$@" >> "$HOME/calls"
          while [ "$1" != --bindir ]; do shift; done
          printf '#!/bin/sh\\necho "$GEM_HOME $GEM_PATH $*"\\n' > "$2/ruby-lsp"
          chmod +x "$2/ruby-lsp"`,
  });
  const root = join(folder, ".local/share/tarn/lsp/ruby");
  // The shell goes on with what comes next, whatever variables that uses.
  expect(run(`${command}\n${command}\necho "$UNSET$GEM_HOME."`)).toBe(".\n");
  // The command ran twice above, and the second run found the version in place.
  expect(calls()).toHaveLength(1);
  // The server's gems come first, and the caller's `GEM_PATH` is kept behind them.
  expect(run(`GEM_PATH=/own "${root}/bin/ruby-lsp" --stdio "a b"`)).toBe(
    `${root}/gems ${root}/gems:/own --stdio a b\n`,
  );
  expect(readFileSync(join(root, "version"), "utf8")).toBe(`${RUBY_LSP_VERSION}\n`);

  // Another version on record makes the same command install again.
  writeFileSync(join(root, "version"), "0.1\n");
  run(command);
  expect(calls()).toHaveLength(2);
});
