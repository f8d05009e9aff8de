/*
 * Checks what a run does with its skills: finding their names in a prompt, searching, loading,
 * reading files and listing them in a note. The search, load and read tests share two small
 * skills, and compare whole answers where they can, so a change of wording or weights shows here.
 */
import { expect, test } from "vitest";
import { extractInvokedSkillSlugs } from "./invoked-skills.ts";
import type { Skill } from "./skill.ts";
import { activateRunSkill, readRunSkillFile, searchRunSkills } from "./skill-answers.ts";
import { buildSkillToolsNote } from "./skills-note.ts";

/**
 * The name equals the slug, so a search word found in one counts in both fields.
 */
const skill = (slug: string, description: string, files: Record<string, string> = {}): Skill => ({
  slug,
  name: slug,
  description,
  files: new Map([["SKILL.md", `---\nname: ${slug}\n---\n\nUse ${slug}.`], ...Object.entries(files)]),
});
const skills = [
  skill("pdf-forms", "Fills forms.", { "references/guide.md": "one\ntwo\nthree", "a.md": "" }),
  skill("testing", "Writes tests that find faults."),
];

// The backticked sentence fits both patterns: the strict one keeps the letter case and the lenient
// one lowers it, so the two spellings stay apart in the set.
test.each([
  ["Use the pdf and docx skills", ["pdf", "docx"]],
  ["Load the `Web-Design` skill, please", ["web-design"]],
  ["Activate the `Web-Design` skill using the skill tool before proceeding.", ["Web-Design", "web-design"]],
  ['apply the "a", b & c skill; USE THE A SKILL', ["a", "b", "c"]],
  ["the pdf skill is old, use the skills", []],
  ["Reuse the pdf skillset", []],
])("%j names skills", (prompt, slugs) => {
  expect(extractInvokedSkillSlugs(prompt)).toEqual(slugs);
});

test("skills are found by what they are called and good for", () => {
  // "fill" and "form" only begin like "fills" and "forms", at 0.72 each. Slug 3.6, name 5.76 and
  // description 2.88 make 12.24; over 2 words times 5 that is 1.22, plus 0.25 for matching both
  // words, capped at 0.99.
  expect(searchRunSkills(skills, { query: "fill a form" })).toBe("[pdf-forms] (score: 0.99)\npdf-forms. Fills forms.");
  expect(searchRunSkills(skills, { query: "tests" })).toMatch(/^\[testing\] \(score: 0\.\d\d\)\n.*faults\.$/);
  // Only the subject terms shared by all skills match: 0.45 / 5 + 0.25 = 0.34.
  expect(searchRunSkills(skills, { query: "security" })).toContain("(score: 0.34)");
  expect(searchRunSkills(skills, { query: "security", skillNames: ["Testing"] })).not.toContain("pdf");
  expect(searchRunSkills(skills, { query: "to use a skill" })).toBe("No results found.");
});

test("a skill is loaded with the list of its files, whatever the letter case of its name", () => {
  expect(activateRunSkill(skills, "PDF-Forms")).toBe(
    "Use pdf-forms.\n\n## Supporting files\n- a.md\n- references/guide.md",
  );
  // "pdf" is a whole word of the slug and so leads to a suggestion, while the single letter "x" is
  // dropped before the search.
  expect(activateRunSkill(skills, "pdf")).toBe('Skill "pdf" not found. Did you mean: pdf-forms?');
  expect(activateRunSkill(skills, "x")).toBe('Skill "x" not found. Use skill_search to find available skills.');
});

test.each([
  [{ path: "references\\guide.md" }, "one\ntwo\nthree"],
  [{ path: "references/guide.md", startLine: 2 }, "two\nthree"],
  [{ path: "references/guide.md", startLine: 3, endLine: 1 }, "three"],
  [{ path: "references/guide.md", startLine: 9 }, ""],
  [{ path: "../notes.md" }, 'Invalid skill file path: "../notes.md".'],
  [{ path: "/etc/hosts" }, 'Invalid skill file path: "/etc/hosts".'],
  [
    { path: "constructor" },
    'File "constructor" not found in skill "pdf-forms". Available files: a.md, references/guide.md',
  ],
])("reading %o", (query, text) => {
  expect(readRunSkillFile(skills, { skillName: "pdf-forms", ...query })).toBe(text);
});

test("the note names twenty skills, and how to find the others", () => {
  const all = Array.from({ length: 23 }, (_, index) => skill(`s${index}`, "d".repeat(201)));
  const lines = buildSkillToolsNote(all).split("\n");
  // Twenty skills and the line about the other 3 make 21 lines; the note's own text gives the
  // remaining 4.
  expect(lines).toHaveLength(25);
  expect([lines[2], lines[22]]).toEqual([
    `- s0 — ${"d".repeat(199)}…`,
    "- …and 3 more (find them with `skill_search`)",
  ]);
});
