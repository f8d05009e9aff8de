/**
 * What was changed since it was read. Only that is to be saved: another window may have changed the rest meanwhile, and
 * would find it as it was.
 */
export function changedFields<Fields extends object>(now: Fields, read: Fields): Partial<Fields> {
  const keys = Object.keys(now) as (keyof Fields)[];
  return Object.fromEntries(
    keys.filter((key) => now[key] !== read[key]).map((key) => [key, now[key]]),
  ) as Partial<Fields>;
}
