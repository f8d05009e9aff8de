/** What the composer writes for a skill's command. */
const STRICT = /Activate the `([^`]+)` skill/g;
const NAME = "[\"'`]?[a-z0-9][a-z0-9._-]*[\"'`]?";
const LENIENT = new RegExp(
  String.raw`\b(?:activate|use|using|enable|load|invoke|apply)\s+the\s+(${NAME}(?:(?:\s*[,&]\s*|\s+and\s+)${NAME})*)\s+skills?\b`,
  "gi",
);

/** The skills that a prompt asks for by name, each once. */
export function extractInvokedSkillSlugs(prompt: string): string[] {
  const strict = Array.from(prompt.matchAll(STRICT), ([, name]) => name!.trim());
  const lenient = Array.from(prompt.matchAll(LENIENT), ([, list]) =>
    list!.split(/\s*[,&]\s*|\s+and\s+/i).map((name) => name.replace(/["'`]/g, "").trim().toLowerCase()),
  );
  return [...new Set([...strict, ...lenient.flat()])].filter(Boolean);
}
