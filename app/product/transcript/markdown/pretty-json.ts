const DEEPEST = 20;

/** Lays JSON out over lines and leaves its texts and numbers as they were written. Null when it is none. */
export function prettyPrintJson(text: string): string | null {
  try {
    JSON.parse(text);
  } catch {
    return null;
  }
  const tokens = text.match(/"(?:\\.|[^"\\])*"|\S/g) ?? [];
  let depth = 0;
  const lineBreak = () => `\n${"  ".repeat(Math.min(depth, DEEPEST))}`;
  return tokens
    .map((token, index) => {
      if (token === "{" || token === "[") {
        depth++;
        return /^[}\]]/.test(tokens[index + 1]!) ? token : token + lineBreak();
      }
      if (token === "}" || token === "]") {
        depth--;
        return /^[{[]$/.test(tokens[index - 1]!) ? token : lineBreak() + token;
      }
      if (token === ",") return token + lineBreak();
      return token === ":" ? ": " : token;
    })
    .join("");
}
