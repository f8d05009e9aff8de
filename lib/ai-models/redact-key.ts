/** Stands in a text for a key, or for a piece of one, that somebody put there. */
export const REDACTED_KEY = "[redacted key]";

/** Providers like to say which key was wrong. This many characters of one in a row are no accident. */
const PARTIAL_ECHO_MIN = 8;

/** Removes what a text repeats of a key. A key as short as a word cannot be told from one, and stays. */
export function redactKeyEcho(text: string, key: string): string {
  if (text === "" || key.length < PARTIAL_ECHO_MIN) return text;
  const whole = [key, encodeURIComponent(key)].sort((a, b) => b.length - a.length);
  const cleared = whole.reduce((rest, form) => rest.replaceAll(form, REDACTED_KEY), text);

  const pieces = new Set<string>();
  for (let at = 0; at + PARTIAL_ECHO_MIN <= key.length; at++) pieces.add(key.slice(at, at + PARTIAL_ECHO_MIN));
  let result = "";
  let kept = 0;
  for (let at = 0; at + PARTIAL_ECHO_MIN <= cleared.length; at++) {
    if (!pieces.has(cleared.slice(at, at + PARTIAL_ECHO_MIN))) continue;
    // Pieces that touch or overlap are one echo.
    if (at > kept || result === "") result += cleared.slice(kept, at) + REDACTED_KEY;
    kept = at + PARTIAL_ECHO_MIN;
  }
  return result + cleared.slice(kept);
}
