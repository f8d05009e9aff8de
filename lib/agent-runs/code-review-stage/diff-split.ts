/** What changed in one file, as its part of a patch. */
export type FileDiff = { path: string; diff: string };

/** Where a part of a patch names its file, the surest place first. */
const NAMES = [
  /^\+\+\+ (?!\/dev\/null)(.+)$/m,
  /^rename to (.+)$/m,
  /^--- (?!\/dev\/null)(.+)$/m,
  /^Binary files .+? and ("?b\/.+) differ$/m,
  /^Binary files (.+) and \/dev\/null differ$/m,
  /^diff --git a\/(.+) b\/\1$/m,
  /^diff --git .+ ("?b\/.+)$/m,
  /^diff --(?:cc|combined) (.+)$/m,
];
/** Their names have no side before them. */
const PLAIN = new Set([1, 5, 7]);

const ESCAPED: Record<string, string> = { t: "\t", n: "\n" };

/** Parts a patch by the files that it changes, in its order. A part that names no file is left out. */
export function splitRepoDiff(diff: string): FileDiff[] {
  const parts = diff.split(/^(?=diff --(?:git|cc|combined) )/m).flatMap((part) => {
    const path = part.startsWith("diff --") && pathOf(part);
    return path ? [{ path, diff: part.trimEnd() }] : [];
  });
  return [...Map.groupBy(parts, ({ path }) => path)].map(([path, ofFile]) => ({
    path,
    diff: ofFile.map(({ diff }) => diff).join("\n"),
  }));
}

function pathOf(part: string): string | null {
  const [header = ""] = part.split(/^@@/m, 1);
  for (const [index, pattern] of NAMES.entries()) {
    const name = pattern.exec(header)?.[1];
    if (name) return PLAIN.has(index) ? unquoted(name) : unquoted(name).replace(/^[ab]\//, "");
  }
  return null;
}

/** Git quotes a name that has quotes, backslashes or control characters. */
function unquoted(name: string): string {
  const quoted = /^"(.*)"$/.exec(name.trim())?.[1];
  return quoted?.replace(/\\([\\"tn])/g, (_, letter: string) => ESCAPED[letter] ?? letter) ?? name.trim();
}
