/*
 * Feeds texts to the stops in steps of several sizes and expects the same places each time. The
 * second table checks how much of an unfinished text withoutHalfWritten lets through.
 */
import { expect, test } from "vitest";
import { withoutHalfWritten } from "./half-written.ts";
import { createTextStops } from "./text-stops.ts";

/** The text with a mark at each of its stops, however it comes. */
function stopsOf(text: string, size: number): string {
  let asked = 0;
  // Only the first question is answered with yes, as if the typesetter were there by the second,
  // so $x$ causes a stop and $y$ doesn't.
  const stops = createTextStops({ awaitsTypesetter: () => asked++ === 0 });
  const found = new Set<number>();
  // Runs past the end so that the last slice is the whole text: 7 characters in steps of 5 give 0,
  // 5 and 10.
  for (let length = 0; length < text.length + size; length += size) {
    // One slice may hold several stops, so next is asked until it gives null.
    for (let at = stops.next(text.slice(0, length)); at !== null; at = stops.next(text.slice(0, length))) found.add(at);
  }
  return [...text].map((letter, at) => (found.has(at) ? `|${letter}` : letter)).join("");
}

test.each([
  ["```mermaid\na\n```\nb", "```mermaid\na\n```\n|b"],
  ["````md\n```likec4\na\n```\n````\nb", "````md\n```likec4\na\n```\n|````\nb"],
  ["```ts\n![a](/b.png) $x$\n```\nb", "```ts\n![a](/b.png) $x$\n```\nb"],
  ["![a](/b.png)\n![a](https://b.png)\nb", "![a](/b.png)\n|![a](https://b.png)\nb"],
  ["a\n$x$ and $5 or\n$y$\nb", "a\n|$x$ and $5 or\n$y$\nb"],
])("%j stops where something is drawn later than its source is there", (text, stopped) => {
  // Equal results collapse in a set, so a single entry means that all the sizes agree.
  expect(new Set([1, 5, 100].map((size) => stopsOf(text, size)))).toEqual(new Set([stopped]));
});

test.each([
  ["a\n```merm", "a"],
  ["a\n```ts\nb\n```", "a\n```ts\nb\n```"],
  ["a\n\nRefer", "a\n\n"],
  ["a\n\nReferences:\n- `a.t", "a\n\n"],
  ["a\n\nReferences:\n- `a.ts`\n- htt", "a\n\nReferences:\n- `a.ts`\n"],
  ["a\n\nReferences:\nare good, and mor", "a\n\nReferences:\nare good, and mor"],
])("%j shows what stays as it is", (text, shown) => {
  expect(withoutHalfWritten(text)).toBe(shown);
});
