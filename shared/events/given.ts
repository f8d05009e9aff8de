/**
 * Copies an object without its undefined members, so that spreading the copy cannot overwrite a
 * value with undefined.
 */
type Given<Members> = { [Name in keyof Members]?: Exclude<Members[Name], undefined> };

/** The members that have a value. */
export function given<Members extends object>(members: Members): Given<Members> {
  const kept: Partial<Members> = {};
  for (const name in members) if (members[name] !== undefined) kept[name] = members[name];
  return kept as Given<Members>;
}
