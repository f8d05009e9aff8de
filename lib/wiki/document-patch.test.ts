/*
 * Checks applyDocumentPatch on small documents: first the patches that fit, with the exact text
 * they leave, then those that are refused, with the exact message. The helpers wrap the lines of a
 * patch in its header and trailer and always name page.md.
 */
import { expect, test } from "vitest";
import { applyDocumentPatch } from "./document-patch.ts";

const patchOf = (...lines: string[]) =>
  ["*** Begin Patch", "*** Update File: page.md", ...lines, "*** End Patch"].join("\n");
const apply = (document: string, patch: string) => applyDocumentPatch(document, patch, "page.md");

// The "$&" must arrive literally, as it would not if the new text were used as a replacement
// pattern. In the last row the lone "\r" belongs to the text of its line and does not end it.
test.each<[string, string, string[], string]>([
  ["replaces a line", "# Hats\n\nred\nblue", ["@@ Hats", "-red", "+$& green"], "# Hats\n\n$& green\nblue"],
  ["takes out a whole row", "|a|\n|b|\n|c|\n", ["-|b|"], "|a|\n|c|\n"],
  ["finds a line that others contain", "### Hats\n## Hats\n", ["-## Hats", "+## Shoes"], "### Hats\n## Shoes\n"],
  ["finds what an earlier part brought", "a\n", ["@@", " a", "+b", "@@", "-b", "+c", "+d"], "a\nc\nd\n"],
  ["adds below a last line without a break", "a\r\nb", [" b", "+c", "*** End of File"], "a\r\nb\r\nc"],
  ["adds above the first line", "a\r\nb\r\n", ["+new", " a"], "new\r\na\r\nb\r\n"],
  ["keeps mixed breaks and blanks", "a \nb\r\n\r\nc\rd\n", ["-b", "+B", " ", " c\rd"], "a \nB\r\n\r\nc\rd\n"],
])("a patch %s", (_, document, lines, patched) => {
  expect(apply(document, patchOf(...lines))).toBe(patched);
  // The same patch with other line breaks and blank lines around it must give the same result.
  expect(apply(document, `\r\n${patchOf(...lines).replaceAll("\n", "\r\n")}\r\n\r\n`)).toBe(patched);
});

const exactlyOne = 'Patch must contain exactly one "*** Update File: page.md" operation.';
// The document has "b" twice, so "-b" is ambiguous, and "+c" names no line to stand beside. "-hat"
// finds nothing, since "hats" only contains it.
test.each<[string, string]>([
  ["*** Update File: page.md\n-a\n*** End Patch", 'apply_patch: missing "*** Begin Patch" header'],
  ["*** Begin Patch\n*** Update File: page.md\n-a", 'apply_patch: missing "*** End Patch" trailer'],
  [patchOf("@@"), 'apply_patch: "Update File: page.md" has no hunks'],
  [patchOf("-a").replace("\n", "\nHere:\n"), "apply_patch: unexpected line outside a file section: Here:"],
  [patchOf("-a").replace("page.md", "notes.md"), exactlyOne],
  [patchOf("*** Move to: b.md", "-a"), exactlyOne],
  [patchOf("-a", "*** Delete File: b.md"), exactlyOne],
  [
    patchOf("-a", "@@", "-missing"),
    "Hunk #2 did not match the current document. Read it again and create a fresh patch.",
  ],
  [patchOf("-hat"), "Hunk #1 did not match the current document. Read it again and create a fresh patch."],
  [patchOf("-b"), "Hunk #1 is ambiguous. Include more surrounding context."],
  [patchOf("+c"), "Hunk #1 is ambiguous. Include more surrounding context."],
])("a patch that can't be applied says why: %j", (patch, message) => {
  // A plain string would also accept a longer message that contains it; this compares the whole.
  expect(() => apply("a\nb\nb\nhats", patch)).toThrow(expect.objectContaining({ message }));
});
