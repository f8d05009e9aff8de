const PLACEHOLDER = /^(?:x+|placeholder|todo|tbd|test|n\/?a|null|undefined|none|\.+|-+|_+|\?+)$/i;

export const PLACEHOLDER_REFUSED =
  "Placeholder argument rejected. Call this tool only when you have the real content to write.";

/** Whether a text says something: models try tools out with texts that don't. */
export function saysSomething(text: string): boolean {
  const said = text.trim();
  return said.length >= 2 && !PLACEHOLDER.test(said);
}
