import { type ExecFileException, execFile } from "node:child_process";
import { access, constants, stat } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { promisify } from "node:util";

const VERSION_TIMEOUT_MS = 3_000;

/** A program to look for: the names it goes by, and how the answer to "--version" begins that only it gives. */
export type HostBinary = { names: readonly string[]; identity: RegExp };

const AST_GREP: HostBinary = { names: ["ast-grep", "sg"], identity: /^ast-grep \d/ };

/** The folders of a search path. Others than absolute ones would depend on where a program runs. */
export const searchFolders = (path: string | undefined) => (path ?? "").split(":").filter(isAbsolute);

/** What was found, and what was not: a program is looked for once in the life of this process. */
const answers = new Map<string, Promise<string | null>>();

/** The first program on the search path that is the described one. */
export function findHostBinary(description: HostBinary, path: string): Promise<string | null> {
  const key = `${description.names.join(",")}\0${path}`;
  const known = answers.get(key);
  if (known) return known;
  // One that was too busy to answer may do so the next time.
  const answer = search(description, path, () => answers.delete(key));
  answers.set(key, answer);
  return answer;
}

export const hostAstGrepBinary = (path: string) => findHostBinary(AST_GREP, path);

async function search({ names, identity }: HostBinary, path: string, onLate: () => void): Promise<string | null> {
  for (const folder of searchFolders(path))
    for (const name of names) {
      const program = join(folder, name);
      if (identity.test(await versionOf(program, path, onLate))) return program;
    }
  return null;
}

/** Empty for what is no program, fails, or takes too long. */
async function versionOf(program: string, path: string, onLate: () => void): Promise<string> {
  try {
    if (!(await stat(program)).isFile()) return "";
    await access(program, constants.X_OK);
    const asked = promisify(execFile)(program, ["--version"], { timeout: VERSION_TIMEOUT_MS, env: { PATH: path } });
    asked.child.stdin!.end();
    return (await asked).stdout.trim();
  } catch (error) {
    if ((error as ExecFileException).killed) onLate();
    return "";
  }
}
