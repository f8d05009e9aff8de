/*
 * Runs the parsers of typed headers, variables and commands over tables of input, and checks how a
 * command is written back as text.
 */
import { expect, test } from "vitest";
import { commandParts, commandText, parseKeyValueLines, unmasked } from "./typed-values.ts";

// Names differing in case stay apart, while a repeated name takes its last value. Errors count
// blank and # lines too.
test.each([
  ["headers", "X-Key: a:b\n\n# old\nx-key:", { values: { "X-Key": "a:b", "x-key": "" } }],
  ["headers", "\n# key\nX Key: a", { error: "Line 3: write each header as Name: value." }],
  ["headers", ": a", { error: "Line 1: write each header as Name: value." }],
  ["environment", "A=1\r\n A = b=c ", { values: { A: "b=c" } }],
  ["environment", "A=1\nB", { error: "Line 2: write each variable as NAME=value." }],
  ["environment", "1A=1", { error: "Line 1: write each variable as NAME=value." }],
] as const)("%s in %j", (kind, text, expected) => {
  expect(parseKeyValueLines(text, kind)).toEqual(expected);
});

test.each([
  ["  npx -y  files ", ["npx", "-y", "files"]],
  [`node '/My Files/a.js' --name="a \\"b\\"" c\\ d "x\\y"`, ["node", "/My Files/a.js", '--name=a "b"', "c d", "x\\y"]],
  ["", []],
])("the command %j has the parts %j", (text, parts) => {
  expect(commandParts(text)).toEqual({ parts });
  // Written out and read again, the parts must come back unchanged.
  expect(commandParts(commandText(parts))).toEqual({ parts });
});

// An open quote, a lone backslash, an empty part, 41 parts, and a part of 301 characters.
test.each(["npx 'files", "npx \\", "npx ''", `npx ${"a ".repeat(40)}`, "x".repeat(301)])("%j is no command", (text) => {
  expect(commandParts(text)).toEqual({ error: expect.any(String) });
});

// Only the direction mark is spelled out; ü and the emoji stay.
test("a command that hides a part of itself is shown as it is", () => {
  expect(unmasked(commandText(["echo", "\u202e'ofni'", "mütze 🎩"]))).toBe(`echo "\\u{202e}'ofni'" "mütze 🎩"`);
});
