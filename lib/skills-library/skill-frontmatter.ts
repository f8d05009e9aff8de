/** A byte order mark, and the lines between two lines of dashes at the very start. */
const BLOCK = /^(\uFEFF?)---[ \t]*\r?\n(?!---[ \t]*\r?\n)([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
/** Says that the value stands in the indented lines below. */
const VALUE_BELOW = /^[>|][+-]?\d*$/;
export function hasFrontmatter(markdown: string): boolean {
  return BLOCK.test(markdown);
}

/** The text that follows the frontmatter. */
export function stripFrontmatter(markdown: string): string {
  return markdown.replace(BLOCK, "").trim();
}

/** The name in the first line of the frontmatter that begins with one; empty without. */
export function readSkillFrontmatterName(markdown: string): string {
  const lines = BLOCK.exec(markdown)?.[2]?.split(/\r?\n/) ?? [];
  const at = lines.findIndex((line) => line.startsWith("name:"));
  return at < 0 ? "" : valueAt(lines, at).text;
}

/**
 * The first name and description of the frontmatter, and only without one those of a record in it. Line by line, since many
 * skills hold colons in their description that a reader of YAML refuses.
 */
export function parseSkillFrontmatter(markdown: string): { name: string; description: string } {
  const own = { name: "", description: "" };
  const inner = { name: "", description: "" };
  const lines = markdown.split(/\r?\n/);
  const start = lines.findIndex((line) => line.trim() !== "");
  if (lines[start]?.trim() !== "---") return own;
  const length = lines.slice(start + 1).findIndex((line) => line.trim() === "---");
  const block = length < 0 ? lines.slice(start + 1) : lines.slice(start + 1, start + 1 + length);
  for (let at = 0; at < block.length; at++) {
    const [, indent, key] = /^(\s*)(name|description):/.exec(block[at]!) ?? [];
    if (key !== "name" && key !== "description") continue;
    const { text, below } = valueAt(block, at);
    (indent ? inner : own)[key] ||= text;
    at += below;
  }
  return { name: own.name || inner.name, description: own.description || inner.description };
}

/** Has the frontmatter name the skill by its slug, which is what prompts and tools call it. */
export function alignSkillFrontmatterName(markdown: string, slug: string): string {
  return markdown.replace(BLOCK, (_, mark: string, block: string) => {
    const lines = block.split(/\r?\n/);
    const at = lines.findIndex((line) => line.startsWith("name:"));
    lines.splice(Math.max(at, 0), at < 0 ? 0 : 1 + valueAt(lines, at).below, `name: ${slug}`);
    return `${mark}---\n${lines.join("\n")}\n---\n`;
  });
}

/** The value of the key in that line, and how many of the lines below belong to it: those that are indented further. */
function valueAt(lines: readonly string[], at: number): { text: string; below: number } {
  const line = lines[at]!;
  const indent = line.search(/\S/);
  const rest = lines.slice(at + 1);
  const end = rest.findIndex((next) => next.trim() !== "" && next.search(/\S/) <= indent);
  const below = end < 0 ? rest : rest.slice(0, end);
  const value = line.slice(line.indexOf(":") + 1).trim();
  const words = [VALUE_BELOW.test(value) ? "" : value, ...below.map((next) => next.trim())];
  return { text: unquoted(words.filter(Boolean).join(" ")), below: below.length };
}

function unquoted(value: string): string {
  return value
    .trim()
    .replace(/^["']|["']$/g, "")
    .trim();
}
