/*
 * Checks the readers of tool results against small samples: file contents, patches, edits,
 * coloured output, search matches, found tools and web artifacts. Each test calls the parser
 * directly and compares plain values, so no component is mounted and no state passes between
 * tests. Much of the weight lies on odd input, such as broken patterns, entries of the wrong type
 * and addresses that must not be offered.
 */
import { expect, test } from "vitest";
import { ansiRuns } from "./ansi-style.ts";
import { parsePatchFiles, toolPatchFiles } from "./patches.ts";
import { parseReadResult } from "./read-result.ts";
import { piecesOfMatch } from "./search-result.ts";
import { parseToolSearchResult } from "./tool-search-result.ts";
import { webArtifactResult } from "./web-artifact-result.ts";

// The rows cover both ways of numbering lines, a leading notice, an empty file and plain text.
// Only the space after the number's mark is removed, so the indent of "  two" survives. Blank
// output gives null, unlike the empty file, which still has its notice.
test.each([
  ["<content>\n12: a\n13: b\n</content>", { content: "a\nb", startLine: 12, truncationNotice: null }],
  ["38\tone\n39\t  two", { content: "one\n  two", startLine: 38, truncationNotice: null }],
  [
    "[Lines 5 to 6 of 9. Read on with offset 7.]\n5\ta\n6\tb",
    { content: "a\nb", startLine: 5, truncationNotice: "[Lines 5 to 6 of 9. Read on with offset 7.]" },
  ],
  ["[a.ts is empty.]", { content: "", startLine: 1, truncationNotice: "[a.ts is empty.]" }],
  ["plain", { content: "plain", startLine: 1, truncationNotice: null }],
  ["\n", null],
])("%o was read as %o", (text, read) => {
  expect(parseReadResult(text)).toEqual(read);
});

test("a patch is read file by file", () => {
  // Joined with CRLF to show that carriage returns do not end up in the diffs. "first" lacks its
  // plus sign but still counts as added, and the blank line after "+second" is left out.
  const patch = [
    "*** Begin Patch",
    "*** Update File: a.ts",
    "*** Move to: b.ts",
    "@@ class Cart",
    " keep",
    "-old",
    "+new",
    "*** Add File: c.ts",
    "first",
    "+second",
    "",
    "*** Add File: d.ts",
    "*** Delete File: e.ts",
    "*** End Patch",
  ].join("\r\n");
  expect(parsePatchFiles(patch)).toEqual([
    { filePath: "b.ts", diff: "--- a/a.ts\n+++ b/b.ts\n@@\n keep\n-old\n+new", note: "renamed from a.ts" },
    { filePath: "c.ts", diff: "--- a/c.ts\n+++ b/c.ts\n@@\n+first\n+second", isNew: true },
    { filePath: "d.ts", note: "created d.ts (empty)", isNew: true },
    { filePath: "e.ts", note: "deleted e.ts" },
  ]);
});

test("an edit gives a diff for each place that it changed", () => {
  // Both spellings of the keys are accepted. The edit that changes nothing and the 7 give no diff,
  // so two remain of four entries, and a missing old text is read as an empty one.
  const edits = [
    { oldString: "a\nb", newString: "a\nc" },
    { old_string: "same", new_string: "same" },
    { newString: "d" },
    7,
  ];
  const call = { id: "1", name: "MultiEdit" as const, startedAt: 0, args: { path: "/workspace/src/a.ts", edits } };
  // The first three lines are the two file names and the "@@" mark, which this test leaves aside.
  expect(toolPatchFiles({ call }).map(({ diff }) => diff!.split("\n").slice(3))).toEqual([
    [" a", "-b", "+c"],
    ["-", "+d"],
  ]);
});

test("colours of a command's output last until they are taken back", () => {
  // Codes that move the cursor, clear a line or set a title must vanish without touching the
  // style. A bare "[m" resets it, and 7 swaps text and background.
  const runs = ansiRuns(
    "\u001bc\u001b7\u001b[1;31mbad\u001b(B\u001b[m \u001b[7mupside down\u001b[m\u001b[2K\u001b]0;title\u0007 \u001b8\u001b[38;5;196;4mred",
  );
  // Colour 196 lies in the 6 by 6 by 6 cube that starts at 16: 16 + 5 × 36 = 196, so red is at its
  // highest step and the others at 0.
  expect(runs.map(({ text, css }) => [text, css])).toEqual([
    ["bad", "color:var(--del);font-weight:bold"],
    [" ", ""],
    ["upside down", "color:var(--field);background-color:var(--ink)"],
    [" ", ""],
    ["red", "color:rgb(255 0 0);text-decoration:underline"],
  ]);
});

test("what a search looked for is marked, whatever the pattern", () => {
  // Pieces alternate between plain and marked, starting with plain, hence the empty string before
  // a match at the very start.
  expect(piecesOfMatch("tax: taxFor(a)", "(?i)TAX")).toEqual(["", "tax", ": ", "tax", "For(a)"]);
  // A pattern that cannot be compiled leaves the text whole instead of throwing.
  expect(piecesOfMatch("a", "(?<!x")).toEqual(["a"]);
  expect(piecesOfMatch("a", "")).toEqual(["a"]);
  // Plain backtracking would try a number of splits that about doubles with each further "a", so
  // this line also guards against a hang.
  expect(piecesOfMatch(`${"a".repeat(40)}!`, "(a+)+$")).toEqual([`${"a".repeat(40)}!`]);
});

test("found tools are listed when every one of them can be read", () => {
  const tool = { toolId: "a", description: "Does a." };
  expect(
    parseToolSearchResult("ToolSearch", JSON.stringify({ tools: [tool], totalAvailable: 9, nextStep: "Call it." })),
  ).toEqual({
    tools: [tool],
    totalAvailable: 9,
    nextStep: "Call it.",
  });
  // One unreadable tool makes the whole list null. The call also shows that the name's case does
  // not matter and that the result may be an object already.
  expect(parseToolSearchResult("toolsearch", { tools: [tool, { toolId: 1 }] })).toBeNull();
});

test.each([
  ["create_web_artifact", '{"status": "ok", "viewUrl": "tarn-local://app/a/report"}', "tarn-local://app/a/report"],
  ["thread__publish_web_artifact", '{"success":true,"viewUrl":"https://example.com/x"}', "https://example.com/x"],
  ["create_web_artifact", '{"status":"ok","viewUrl":"tarn-local://app/b/report"}', undefined],
  ["create_web_artifact", '{"status":"ok","viewUrl":"javascript:alert(1)"}', undefined],
  ["create_web_artifact", '{"status":"failed","viewUrl":"https://example.com/x"}', undefined],
  ["Read", '{"status":"ok","viewUrl":"https://example.com/x"}', undefined],
])("%s with %s can be seen at %s", (name, result, viewUrl) => {
  // The optional chaining lets one expectation cover both no result at all and a result without an
  // address.
  expect(webArtifactResult(name, result)?.viewUrl).toBe(viewUrl);
});
