const longestRun = (text: string): number => Math.max(0, ...Array.from(text.matchAll(/`+/g), ([run]) => run.length));

/** The text as a Markdown block of code, whose fence is longer than any run of backticks in it. */
export function fenced(text: string, tag = ""): string {
  const fence = "`".repeat(Math.max(2, longestRun(text)) + 1);
  return `${fence}${tag}\n${text}\n${fence}`;
}

/** The text as Markdown code within a line, whatever backticks it holds. */
export function inlineCode(text: string): string {
  const fence = "`".repeat(longestRun(text) + 1);
  const room = text.startsWith("`") || text.endsWith("`") ? " " : "";
  return fence + room + text.replace(/\s+/g, " ") + room + fence;
}
