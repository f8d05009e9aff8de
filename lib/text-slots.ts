const WHOLE_LINE = /^<!-- slot:([a-z_]+) -->$/;
const INLINE = /\[\[([a-z_]+)\]\]/g;

/** The names of a text's slots, each once, in the order of their first place. */
export function slotNames(text: string): string[] {
  const names = text.split("\n").flatMap((line) => {
    const whole = WHOLE_LINE.exec(line);
    return whole ? [whole[1]!] : Array.from(line.matchAll(INLINE), ([, name]) => name!);
  });
  return [...new Set(names)];
}

/**
 * Puts the values into the slots `[[name]]` and `<!-- slot:name -->` of a text. A value for a whole line brings its own
 * line end, so that an empty one removes the line. The values and the slots have to match; `title` names the text in
 * the error that says where they do not.
 */
export function fillSlots(title: string, text: string, values: Readonly<Record<string, string>>): string {
  const names = slotNames(text);
  const missing = names.filter((name) => !Object.hasOwn(values, name));
  if (missing.length > 0) throw new Error(`${title}: no fragment for ${missing.join(", ")}.`);
  const unused = Object.keys(values).filter((name) => !names.includes(name));
  if (unused.length > 0) throw new Error(`${title}: no slot for ${unused.join(", ")}.`);

  const lines = text.split("\n");
  const filled = lines.map((line, index) => {
    const whole = WHOLE_LINE.exec(line);
    if (whole) return values[whole[1]!]!;
    const end = index === lines.length - 1 ? "" : "\n";
    return line.replace(INLINE, (_, name: string) => values[name]!.replace(/\n$/, "")) + end;
  });
  return filled.join("").replace(/\n{3,}/g, "\n\n");
}
