const isBlank = (line: string) => line.trim() === "";
/** What belongs to a list, a quote or a table, which the next lines may continue. */
const isContinuation = (line: string) => /^(?:\s+\S|\s*(?:[-*+]|\d{1,9}[.)])(?:\s|$)|\s*[>|])/.test(line);
const isHeading = (line: string) => /^ {0,3}#{1,6}(?:\s|$)/.test(line);
const startsBlock = (line: string) => /^\S/.test(line) && !isContinuation(line) && !/^\[[^\]]+\]:/.test(line);
const isMathDelimiter = (line: string) => /^ {0,3}\$\$/.test(line);

/**
 * Cuts a growing text into chunks that will not change any more, and the rest. Only what stands before a line decides
 * whether a chunk ends there.
 */
export function chunkStreamingMarkdown(
  text: string,
  { minChunkChars = 4_000 } = {},
): { chunks: string[]; tail: string } {
  const chunks: string[] = [];
  if (text.length < minChunkChars) return { chunks, tail: text };
  const lines = text.split("\n");
  // The last line may not be complete.
  lines.pop();

  let chunkStart = 0;
  let offset = 0;
  let fence = "";
  let inMath = false;
  let previous = "";
  let lastFilled = "";
  for (const line of lines) {
    const [, run = "", info = ""] = /^\s*(`{3,}|~{3,})(.*)$/.exec(line) ?? [];
    const parted = isBlank(previous) || !isContinuation(lastFilled);
    let mayCut = false;
    if (fence) {
      if (run.startsWith(fence) && !info.trim()) fence = "";
    } else if (inMath) {
      if (isMathDelimiter(line)) inMath = false;
    } else if (run) {
      fence = run;
      mayCut = parted && !/^\s/.test(line);
    } else if (isMathDelimiter(line)) {
      inMath = !/\S\s*\$\$$/.test(line.trim().slice(2));
    } else if (isHeading(line)) {
      mayCut = parted;
    } else {
      mayCut = isBlank(previous) && startsBlock(line) && !isContinuation(lastFilled);
    }
    if (mayCut && offset > chunkStart && offset - chunkStart >= minChunkChars) {
      chunks.push(text.slice(chunkStart, offset));
      chunkStart = offset;
    }
    offset += line.length + 1;
    previous = line;
    if (!isBlank(line)) lastFilled = line;
  }
  return { chunks, tail: text.slice(chunkStart) };
}
