import { randomBytes } from "node:crypto";

const SLUG_MAX_WORDS = 5;
const SLUG_MAX_CHARS = 32;
const SLUG_FALLBACK = "thread";
const BRANCH_PREFIX = "tarn";
const RAND_LENGTH = 4;

/** The first words of a prompt as a part of a branch's name. */
export function derivePromptSlug(prompt: string): string {
  const words = prompt
    .normalize("NFKD")
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean)
    .slice(0, SLUG_MAX_WORDS);
  const slug = words.join("-") || SLUG_FALLBACK;
  if (slug.length <= SLUG_MAX_CHARS) return slug;
  const cut = slug.slice(0, SLUG_MAX_CHARS);
  const lastWord = cut.lastIndexOf("-");
  return lastWord > 0 ? cut.slice(0, lastWord) : cut;
}

/** A name for the branches of a thread that begins with this prompt, another one at each call. */
export function slugifyPromptForBranch(prompt: string): string {
  return `${BRANCH_PREFIX}/${derivePromptSlug(prompt)}-${randomBytes(RAND_LENGTH / 2).toString("hex")}`;
}
