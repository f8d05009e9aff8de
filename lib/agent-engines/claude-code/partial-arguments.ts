import { type Fields, parseFields } from "../loose-json.ts";

/** Reads the arguments of a tool call that are not yet whole; null while they are no object. */
export const parsePartialArguments = (json: string): Fields | null => parseFields(json) ?? parseFields(closed(json));

/** The text with everything closed that it leaves open. */
function closed(json: string): string {
  const closers: string[] = [];
  let inString = false;
  let isEscaped = false;
  for (const character of json) {
    if (isEscaped) isEscaped = false;
    else if (inString && character === "\\") isEscaped = true;
    else if (character === '"') inString = !inString;
    else if (inString) continue;
    else if (character === "{") closers.push("}");
    else if (character === "[") closers.push("]");
    else if (character === "}" || character === "]") closers.pop();
  }
  const text = inString ? `${isEscaped ? json.slice(0, -1) : json}"` : json;
  return text.replace(/[,:]\s*$/, "") + closers.reverse().join("");
}
