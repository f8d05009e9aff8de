import type { MentionProfile } from "./contexts.ts";

export type MentionSegment =
  { kind: "text"; value: string } | { kind: "mention"; value: string; profile: MentionProfile };

/** Takes the people whom a text mentions out of it. A longer handle, or the address of a mailbox, mentions nobody. */
export function splitMentions(text: string, profiles: readonly MentionProfile[]): MentionSegment[] {
  const byHandle = new Map(profiles.map((profile) => [profile.handle.toLowerCase(), profile]));
  const segments: MentionSegment[] = [];
  let copied = 0;
  for (const { 0: value, index } of text.matchAll(/(?<![a-z\d._%+-])@[a-z\d_-]{1,40}(?![a-z\d_-])/gi)) {
    const profile = byHandle.get(value.slice(1).toLowerCase());
    if (!profile) continue;
    if (index > copied) segments.push({ kind: "text", value: text.slice(copied, index) });
    segments.push({ kind: "mention", value, profile });
    copied = index + value.length;
  }
  const rest = text.slice(copied);
  return rest || segments.length === 0 ? [...segments, { kind: "text", value: rest }] : segments;
}

/** What stands for a person without a picture. */
export const initialsOf = (name: string): string =>
  name
    .split(/\s+/)
    .map((word) => [...word][0] ?? "")
    .join("")
    .slice(0, 2)
    .toUpperCase() || "U";
