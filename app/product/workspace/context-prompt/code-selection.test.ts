/*
 * Takes selected code to a stored location and looks for it again in lines that have changed
 * since, then checks the length limit and the form in which code goes with a question. Line
 * numbers count from 0 except in the label.
 */
import { expect, test } from "vitest";
import { codeContext, codeLocation, findCode } from "./code-selection.ts";

const file = {
  threadId: "00000000-0000-4000-8000-000000000001",
  file: "src/a.ts",
  group: "uncommitted" as const,
  revision: "",
};
const code = ["a();", "b();", "}", ...Array.from({ length: 60 }, (_, n) => `line ${n}`), "c();", "b();", "}"];

test("code is found again where it stood, also when the same stands elsewhere and lines came before it", () => {
  const place = { side: "new", line: 64, count: 2 } as const;
  const location = codeLocation(file, { ...place, text: "b();\n}" }, { old: [], new: code });
  expect(findCode(location, { old: [], new: code })).toEqual(place);
  expect(findCode(location, { old: [], new: ["// new", ...code] })).toEqual({ ...place, line: 65 });
  // The new side lacks the text, so the search goes on to the old one.
  expect(findCode(location, { old: code, new: ["d();"] })).toEqual({ ...place, side: "old" });
  expect(findCode(location, { old: [], new: ["d();"] })).toBeNull();
});

test("of lines that read the same near each other, the one is found that was meant", () => {
  const lines = ["one() {", "  return null;", "}", "", "two() {", "  return null;", "}"];
  const place = { side: "new", line: 5, count: 1 } as const;
  const location = codeLocation(file, { ...place, text: "return null;" }, { old: [], new: lines });
  expect(findCode(location, { old: [], new: lines })).toEqual(place);
  expect(findCode(location, { old: [], new: ["// new", "one(hat) {", ...lines.slice(1)] })).toEqual({
    ...place,
    line: 6,
  });
});

test("a long selection is kept as far as a comment can hold it", () => {
  const text = "x".repeat(20_000);
  const { selectedText, matchText } = codeLocation(
    file,
    { side: "new", line: 0, count: 1, text },
    { old: [], new: [text] },
  );
  expect([selectedText.length, matchText!.length]).toEqual([16_000, 16_000]);
});

test("code that holds a fence goes with a question in a longer one", () => {
  const { label, markdown } = codeContext("a.md", { side: "new", line: 4, count: 3, text: "```\nx\n```" });
  expect(label).toBe("a.md, lines 5 to 7");
  expect(markdown).toBe("````\n```\nx\n```\n````");
});
