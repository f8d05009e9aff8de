type Described = { value: string; label: string; searchText?: string | undefined };

/** The one candidate that an action's argument names, spelled out or by words that only it has; null without or with several. */
export function matchCommandArgument<Candidate>(
  argument: string,
  candidates: readonly Candidate[],
  describe: (candidate: Candidate) => Described,
): Candidate | null {
  const wanted = argument.trim().toLowerCase();
  if (!wanted) return null;
  const single = (matches: (described: Described) => boolean) => {
    const found = candidates.filter((candidate) => matches(describe(candidate)));
    return found.length === 1 ? found[0]! : null;
  };
  const words = wanted.split(/\s+/);
  return (
    single(({ value, label }) => [value, label].some((name) => name.toLowerCase() === wanted)) ??
    single(({ value, label, searchText = "" }) => {
      const text = `${value} ${label} ${searchText}`.toLowerCase();
      return words.every((word) => text.includes(word));
    })
  );
}
