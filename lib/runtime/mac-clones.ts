export type Clone = { from: string; to: string };

/**
 * Has the system clone each file or folder with one call. Prints the numbers of those that it could not. A clone of what
 * the person locked in the Finder would be locked as well, and could never be removed.
 */
const SCRIPT = `
ObjC.bindFunction("clonefile", ["int", ["char *", "char *", "unsigned int"]]);
ObjC.bindFunction("chflags", ["int", ["char *", "unsigned int"]]);
function run(paths) {
  const failed = [];
  for (let at = 0; at < paths.length; at += 2)
    if ($.clonefile(paths[at], paths[at + 1], 0) !== 0) failed.push(at / 2);
    else $.chflags(paths[at + 1], 0);
  return failed.join(" ");
}`;

/** The command by which a Mac clones files and folders: they then share their place on the disk. Node cannot. */
export function macCloneCommand(clones: readonly Clone[]): [program: string, args: string[]] {
  const paths = clones.flatMap(({ from, to }) => [from, to]);
  return ["/usr/bin/osascript", ["-l", "JavaScript", "-e", SCRIPT, ...paths]];
}

/** Those that are still to be copied, by what the command printed. */
export function notCloned(clones: readonly Clone[], printed: string): readonly Clone[] {
  const failed = printed.trim().split(" ");
  return clones.filter((_, index) => failed.includes(String(index)));
}
