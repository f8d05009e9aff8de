import { text } from "node:stream/consumers";
import { mapConcurrent } from "../base/paths.ts";
import { openInside } from "../workspace/git/file-content.ts";
import { git } from "../workspace/git/git.ts";

const MARKER = /^(?:(?:<{7}|>{7}|\|{7})(?: .*)?|={7})$/;
/** How much of a file is searched. */
const MARKER_SCAN_BYTES = 8_388_608;

type UnresolvedRequest = {
  repoRoot: string;
  copyRoot: string;
  paths: readonly string[];
  /** The two that are merged. */
  commits: readonly string[];
};

/**
 * The files of a thread's copy that still hold marks of a conflict. A line that looks like one is content where it stands
 * under the same line in one of the commits: a heading can be underlined like that.
 */
export async function unresolvedIn({ repoRoot, copyRoot, paths, commits }: UnresolvedRequest): Promise<string[]> {
  const unresolved = await mapConcurrent(paths, 4, async (path) => {
    const opened = await openInside(copyRoot, path);
    if (!opened) return [];
    await using file = opened.file;
    const marks = marksIn(await text(file.createReadStream({ autoClose: false, end: MARKER_SCAN_BYTES - 1 })));
    if (marks.length === 0) return [];
    // A commit may not have the file.
    const contents = commits.map((commit) =>
      git(repoRoot, ["cat-file", "blob", `${commit}:${path}`], { codes: [128] }),
    );
    const known = (await Promise.all(contents)).flatMap(marksIn);
    return marks.every((mark) => known.includes(mark)) ? [] : [path];
  });
  return unresolved.flat();
}

/** Each line that looks like a mark, with the one above it. */
function marksIn(content: string): string[] {
  const lines = content.split(/\r?\n/);
  return lines.flatMap((line, index) => (MARKER.test(line) ? [`${lines[index - 1]}\n${line}`] : []));
}
