import { relative, resolve } from "node:path/posix";
import picomatch from "picomatch";
import type { Place, PlaceFile } from "../place.ts";
import { refusals } from "../place-refusals.ts";
import { shellWords } from "./shell-words.ts";

const RIPGREP_OPTIONS =
  "--no-config --no-messages --hidden --no-require-git --glob '!.git' --engine auto --no-heading --with-filename " +
  "--line-number --null --color never --max-columns 400 --max-columns-preview";

/**
 * Lists the files below a folder that no ignore file leaves out, each ended by a zero byte. Without ripgrep it is Git
 * that knows the ignore files, with data of its own so that the project's settings do not count.
 */
const LIST = `if command -v rg >/dev/null; then rg --no-config --no-messages --files --hidden --no-require-git -0 --glob '!.git'
else
  data=$(mktemp -d)
  export GIT_DIR="$data" GIT_WORK_TREE=.
  git init -q && git ls-files -z --others --exclude-standard
  rm -rf "$data"
fi`;

/** The paths of the files below a folder, as seen from the workspace. */
export async function listFiles(place: Place, folder: string, pattern?: string): Promise<string[]> {
  if ((await kindOf(place, folder)) !== "folder") throw new Error(`${folder} is no folder.`);
  const paths = await listBelow(place, folder, pattern);
  return paths.map((path) => workspacePath(place, folder, path));
}

/** A pattern without a slash fits names in every folder. */
async function listBelow(place: Place, folder: string, pattern?: string): Promise<string[]> {
  const { exitCode, stdout, stderr } = await place.run(LIST, { cwd: folder });
  // Ripgrep gives 1 when there is no file, and 2 when it could not read all of them.
  if (stdout.length === 0 && exitCode !== 0 && stderr.length > 0) throw new Error(textOf(stderr).trim());
  const paths = textOf(stdout).split("\0").filter(Boolean).sort();
  if (pattern === undefined) return paths;
  // Some agents write it as they write paths: from the top of the disk.
  const top = `${resolve(place.folder, folder)}/`;
  const below = pattern.startsWith(top) ? pattern.slice(top.length) : pattern.replace(/^\.?\//, "");
  const fits = picomatch(below, { dot: true, basename: !pattern.includes("/") });
  return paths.filter((path) => fits(path));
}

export type Search = {
  /** Perl's form of regular expressions. */
  pattern: string;
  /** A file or folder. */
  path: string;
  glob?: string | undefined;
  /** After so much output nobody reads on. */
  mostBytes: number;
};
export type Found = { matches: { path: string; line: string; text: string }[]; isComplete: boolean };

/** Finds lines, in the order of the paths of their files. */
export async function searchFiles(place: Place, { pattern, path, glob, mostBytes }: Search): Promise<Found> {
  const isFolder = (await kindOf(place, path)) === "folder";
  const words = shellWords(pattern);
  const ripgrep = `rg ${RIPGREP_OPTIONS} -e ${words} --`;
  const grep = `grep -nHIPZs -d skip -D skip -e ${words} --`;
  // Without a pattern for paths ripgrep finds the files by itself, which is faster.
  const files = !isFolder ? [path] : glob === undefined ? null : await listBelow(place, path, glob);
  if (files?.length === 0) throw new Error(`No file in ${path} fits ${glob}, so nothing was searched.`);
  const command = files
    ? `if command -v rg >/dev/null; then xargs -0 ${ripgrep}; else xargs -0 ${grep}; fi`
    : `if command -v rg >/dev/null; then ${ripgrep} .; else { ${LIST}\n} | xargs -0 ${grep}; fi`;
  const cwd = isFolder ? path : place.folder;
  const end = await place.run(`{ ${command}\n} | head -c ${mostBytes}`, { cwd, stdin: files?.join("\0") ?? "" });
  const failure = textOf(end.stderr).trim();
  if (end.stdout.length === 0 && failure !== "") throw new Error(failure);

  const lines = textOf(end.stdout).split("\n");
  lines.pop(); // It is empty, or a piece of a line.
  const matches = lines.flatMap((match) => {
    const [, file, line, text] = /^(.*?)\0(\d+):(.*)$/s.exec(match) ?? [];
    return file && line ? [{ path: isFolder ? workspacePath(place, path, file) : path, line, text: text ?? "" }] : [];
  });
  matches.sort((a, b) => (a.path < b.path ? -1 : a.path > b.path ? 1 : 0));
  return { matches, isComplete: end.stdout.length < mostBytes };
}

/** What the path leads to. Fails when there is nothing: that nothing was found there would prove nothing. */
export async function kindOf(place: Place, path: string): Promise<PlaceFile["kind"]> {
  if (path === ".") return "folder";
  const found = await place.stat(path);
  if (!found) throw new Error(refusals.missing(path));
  return found.kind;
}

/** Gives the size of each file in a line, and then its content: none for what is no source code anybody wrote. */
const READ_ALL = `xargs -0 sh -c 'for path; do
  size=$(wc -c <"$path") && [ "$size" -le 1000000 ] || size=0
  printf "%d\\n" "$size"
  head -c "$size" "$path"
done' sh`;

/** The texts of many files, read at once: in a container every single one would take a moment. */
export async function readFiles(place: Place, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  const { stdout } = await place.run(READ_ALL, { cwd: place.folder, stdin: paths.join("\0") });
  const bytes = Buffer.from(stdout);
  let at = 0;
  return paths.map(() => {
    const start = bytes.indexOf("\n", at) + 1;
    const end = start + Number(bytes.toString("latin1", at, start));
    at = end;
    return bytes.toString("utf8", start, end);
  });
}

/** The path of something below a folder. */
function workspacePath(place: Place, folder: string, path: string): string {
  const full = resolve(place.folder, folder, path);
  const inside = relative(place.folder, full);
  return inside.startsWith("..") ? full : inside;
}

const textOf = (bytes: Uint8Array) => Buffer.from(bytes).toString();
