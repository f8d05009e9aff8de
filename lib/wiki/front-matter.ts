/** A page's front matter with its two lines of dashes, or nothing, and the rest. Both together are the whole page. */
export function splitFrontMatter(markdown: string): { frontMatter: string; body: string } {
  const close = markdown.startsWith("---\n") ? markdown.indexOf("\n---\n", 4) : -1;
  const end = close < 0 ? 0 : close + "\n---\n".length;
  return { frontMatter: markdown.slice(0, end), body: markdown.slice(end) };
}
