/** A byte order mark, and the lines between two lines of dashes at the very start. */
const BLOCK = /^(\uFEFF?)---[ \t]*\r?\n(?!---[ \t]*\r?\n)([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
/** Says that the value stands in the indented lines below. */
const VALUE_BELOW = /^[>|][+-]?\d*$/;
const isBelow = (line: string) => /^(?:[ \t]|\s*$)/.test(line);

export function hasFrontmatter(markdown: string): boolean {
  return BLOCK.test(markdown);
}

/** The text that follows the frontmatter. */
export function stripFrontmatter(markdown: string): string {
  return markdown.replace(BLOCK, "").trim();
}

/** The name as the first line of the frontmatter gives it that begins with one; empty without. */
export function readSkillFrontmatterName(markdown: string): string {
  const lines = BLOCK.exec(markdown)?.[2]?.split(/\r?\n/) ?? [];
  return unquoted(lines.find((line) => line.startsWith("name:"))?.slice("name:".length) ?? "");
}

/**
 * The first name and description of the frontmatter. Line by line, since many skills hold colons in their description
 * that a reader of YAML refuses.
 */
export function parseSkillFrontmatter(markdown: string): { name: string; description: string } {
  const found = { name: "", description: "" };
  const lines = markdown.split(/\r?\n/);
  const start = lines.findIndex((line) => line.trim() !== "");
  if (lines[start]?.trim() !== "---") return found;
  for (let at = start + 1; at < lines.length && lines[at]!.trim() !== "---"; at++) {
    const [, key, value = ""] = /^(name|description):\s*(.*)$/.exec(lines[at]!.trim()) ?? [];
    if (key !== "name" && key !== "description") continue;
    let text = unquoted(value);
    if (VALUE_BELOW.test(value)) {
      const below = [];
      while (at + 1 < lines.length && isBelow(lines[at + 1]!)) below.push(lines[++at]!.trim());
      text = below.filter(Boolean).join(" ");
    }
    found[key] ||= text;
  }
  return found;
}

/** Has the frontmatter name the skill by its slug, which is what prompts and tools call it. */
export function alignSkillFrontmatterName(markdown: string, slug: string): string {
  return markdown.replace(BLOCK, (_, mark: string, block: string) => {
    const lines = block.split(/\r?\n/);
    const at = lines.findIndex((line) => line.startsWith("name:"));
    let below = 0;
    if (at >= 0 && VALUE_BELOW.test(lines[at]!.slice("name:".length).trim()))
      while (at + 1 + below < lines.length && isBelow(lines[at + 1 + below]!)) below++;
    lines.splice(Math.max(at, 0), at < 0 ? 0 : 1 + below, `name: ${slug}`);
    return `${mark}---\n${lines.join("\n")}\n---\n`;
  });
}

function unquoted(value: string): string {
  return value
    .trim()
    .replace(/^["']|["']$/g, "")
    .trim();
}
