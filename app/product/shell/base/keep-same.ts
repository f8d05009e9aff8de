/**
 * The record of before, when the next one has the same values. Whoever reads a computed record is drawn anew for each new
 * one, whatever it says.
 */
export function keepSame<Fields extends object>(before: Fields | null | undefined, next: Fields): Fields {
  const [known, now] = [Object.entries(before ?? {}), Object.entries(next)];
  const isSame = known.length === now.length && now.every(([name, value]) => before?.[name as keyof Fields] === value);
  return isSame ? before! : next;
}
