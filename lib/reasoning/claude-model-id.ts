const FAMILIES = ["opus", "sonnet", "haiku", "fable", "mythos"] as const;

/** What the id of a Claude model says of it. An alias, such as "sonnet", names no version. */
export type ClaudeModelId = { family: (typeof FAMILIES)[number]; major: number; minor: number };

/** A version's numbers have one or two digits; longer ones are the day of a release. */
const VERSION = String.raw`(\d{1,2})(?!\d)(?:[-.](\d{1,2})(?!\d))?`;
const FAMILY = `(?<![a-z])(${FAMILIES.join("|")})(?![a-z])`;
/** Up to version 3 the number stood before the family. */
const CLAUDE_ID = new RegExp(`${FAMILY}(?:-${VERSION})?|claude-${VERSION}-${FAMILY}`, "i");

/** Reads the id of a Claude model in any form that its resellers give it, or null when it is no such id. */
export function readClaudeModelId(modelId: string): ClaudeModelId | null {
  const match = CLAUDE_ID.exec(modelId);
  if (!match) return null;
  const [, newFamily, newMajor, newMinor, oldMajor, oldMinor, oldFamily] = match;
  const family = FAMILIES.find((known) => known === (newFamily ?? oldFamily)!.toLowerCase())!;
  return { family, major: Number(newMajor ?? oldMajor ?? 0), minor: Number(newMinor ?? oldMinor ?? 0) };
}

/** Whether a model is of this version or a later one. */
export function isAtLeastVersion(model: ClaudeModelId, major: number, minor: number): boolean {
  return model.major > major || (model.major === major && model.minor >= minor);
}
