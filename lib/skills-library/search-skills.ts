import type { Skill } from "./skill.ts";

const MOST_RESULTS = 50;
/** What a match in the heaviest field gives. */
const FULL_WEIGHT = 5;
const STOP_WORDS = new Set(
  "a an and for from help in into need of on or skill skills the to use using with".split(" "),
);
/** What every skill here is about, so that a general question finds some. */
const SUBJECT = "developer";
const SUBJECT_TERMS =
  "developer engineering code coding software architecture frontend backend debugging performance security";

export type SkillQuery = {
  query: string;
  /** Search only these; all when left out. */
  skillNames?: readonly string[] | null | undefined;
  topK?: number | null | undefined;
};

export type FoundSkill = { skill: Skill; score: number };

/** The skills that fit the words of the query, the best first. */
export function searchSkills(skills: readonly Skill[], { query, skillNames, topK }: SkillQuery): FoundSkill[] {
  const words = [...new Set(tokens(query))];
  if (words.length === 0) return [];
  const names = skillNames?.map((name) => name.toLowerCase());
  const found = skills
    .filter(({ slug, name }) => !names || names.includes(slug.toLowerCase()) || names.includes(name.toLowerCase()))
    .flatMap((skill) => {
      const score = scoreOf(words, skill);
      return score > 0 ? [{ skill, score }] : [];
    });
  return found
    .sort((a, b) => b.score - a.score || a.skill.name.localeCompare(b.skill.name))
    .slice(0, Math.min(topK ?? 5, MOST_RESULTS));
}

function scoreOf(words: readonly string[], { slug, name, description }: Skill): number {
  const fields: [text: string, weight: number][] = [
    [slug, FULL_WEIGHT],
    [name, 8],
    [description, 2],
    [SUBJECT, 1],
    [SUBJECT_TERMS, 0.45],
  ];
  const matched = new Set<string>();
  let total = 0;
  for (const [text, weight] of fields) {
    const inField = tokens(text);
    for (const word of words) {
      const best = Math.max(0, ...inField.map((token) => affinity(word, token)));
      total += best * weight;
      if (best > 0) matched.add(word);
    }
  }
  if (total === 0) return 0;
  return Math.min(0.99, total / (words.length * FULL_WEIGHT) + (matched.size / words.length) * 0.25);
}

/** Words that begin alike, as "test" and "testing", mean nearly the same. */
function affinity(one: string, other: string): number {
  if (one === other) return 1;
  const [short, long] = one.length < other.length ? [one, other] : [other, one];
  return short.length >= 4 && long.startsWith(short) ? 0.72 : 0;
}

function tokens(text: string): string[] {
  return (text.toLowerCase().match(/[a-z0-9]+/g) ?? []).filter((word) => word.length > 1 && !STOP_WORDS.has(word));
}
