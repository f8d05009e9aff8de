/** A slug that is taken gets a number below this one. */
export const FREE_SLUG_ATTEMPTS = 200;

/** Makes a name fit for addresses and folder names: lower-case letters, digits and single hyphens. */
export function slugifyName(name: string, { max = 48, fallback }: { max?: number; fallback: string }): string {
  const slug = name
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, max);
  return slug || fallback;
}

/** The slug itself, then with numbers: the first that nobody has is the one to take. */
export function* freeSlugCandidates(base: string): Generator<string> {
  yield base;
  for (let number = 2; number < FREE_SLUG_ATTEMPTS; number++) yield `${base}-${number}`;
}
