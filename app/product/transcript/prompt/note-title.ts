/** The heading or first sentence of a note that the application wrote for an agent; null when there is no more to it. */
export function noteTitle(note: string): string | null {
  const [line] = note.trim().split("\n", 1) as [string];
  const heading = line.replace(/^#+\s+/, "");
  const title = /^.+?[.!?](?=\s|$)/.exec(heading)?.[0] ?? heading;
  return title === note.trim() ? null : title.replace(/\.$/, "");
}
