import { cutText } from "#shared/cut-text.ts";

const MAX_DEPTH = 6;
const MAX_JSON = 200_000;
/** Files and pictures: nobody looks for a piece of them. */
const ENCODED = /^data:[^,\s]{0,200},|^[A-Za-z0-9+/_=-]{512,}$/;

/** The texts within the arguments or the result of a call, one to a line, up to a number of characters. */
export function flattenToolValue(value: unknown, budget: number): string {
  const texts: string[] = [];
  let left = budget;

  function walk(node: unknown, depth: number): void {
    if (left <= 0 || depth > MAX_DEPTH) return;
    if (typeof node === "string") {
      const text = node.trim();
      if (text === "" || ENCODED.test(text)) return;
      const parsed = /^[{[]/.test(text) && text.length <= MAX_JSON ? parse(text) : undefined;
      if (parsed !== undefined) return walk(parsed, depth + 1);
      const kept = cutText(text, left);
      texts.push(kept);
      left -= kept.length + 1;
    } else if (typeof node === "object" && node !== null) {
      for (const child of Object.values(node)) walk(child, depth + 1);
    }
  }
  walk(value, 0);
  return texts.join("\n");
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // It only begins like JSON.
  }
}
