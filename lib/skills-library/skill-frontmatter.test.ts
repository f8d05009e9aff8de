/*
 * Runs the frontmatter readers over the same texts to show where they agree and where they differ,
 * then checks how a name is replaced by the slug. The strict pattern wants the dashes at the very
 * start and a block with lines in it, while the parser passes over blank lines before them.
 */
import { expect, test } from "vitest";
import {
  alignSkillFrontmatterName,
  hasFrontmatter,
  parseSkillFrontmatter,
  readSkillFrontmatterName,
  stripFrontmatter,
} from "./skill-frontmatter.ts";

// What each reader makes of a text: the declared name, the parsed name and description, and the text below.
test.each<[string, string, [boolean, string, string, string, string]]>([
  ["plain", "---\nname: hats\ndescription: About: hats\n---\n\nGo", [true, "hats", "hats", "About: hats", "Go"]],
  [
    "Windows line ends, a mark and quotes",
    "\ufeff--- \r\nname: 'Hats'\r\ndescription: \"Of wool\"\r\n---\r\nGo",
    [true, "Hats", "Hats", "Of wool", "Go"],
  ],
  [
    "a description below its key",
    "---\ndescription: >-\n  Of wool\n\n  and felt\nname: hats\n---",
    [true, "hats", "hats", "Of wool and felt", ""],
  ],
  [
    "a description that goes on below",
    "---\nmetadata:\n  name: inner\n  description: inner\ndescription: 'Use this\n  when: hats\n  are needed'\nname: hats\n---",
    [true, "hats", "hats", "Use this when: hats are needed", ""],
  ],
  ["a record alone", "---\nmetadata:\n  name: inner\n  description: Of wool\n---", [true, "", "inner", "Of wool", ""]],
  ["a blank line first", "\n---\nname: hats\n---\nGo", [false, "", "hats", "", "---\nname: hats\n---\nGo"]],
  ["an empty block", "---\n---\nGo\n\n---\nOn", [false, "", "", "", "---\n---\nGo\n\n---\nOn"]],
  ["none", "# Hats\nname: x\n", [false, "", "", "", "# Hats\nname: x"]],
])("frontmatter that is %s", (_, text, expected) => {
  // After a leading blank line the parser still finds "hats", though the others see no
  // frontmatter. A name inside a record counts for the parser alone, and only when no outer one
  // exists.
  const { name, description } = parseSkillFrontmatter(text);
  expect([hasFrontmatter(text), readSkillFrontmatterName(text), name, description, stripFrontmatter(text)]).toEqual(
    expected,
  );
});

// A name spread over several lines gives way to one line in the same place, and a missing one is
// put first. Line ends become plain within the block only.
test.each([
  ["---\nname: My Hats\nx: 1\n---\n\nGo $&", "---\nname: my-hats\nx: 1\n---\n\nGo $&"],
  [
    "\ufeff---\r\nx: 1\r\nname: >\r\n  My\r\n  Hats\r\ny: 2\r\n---\r\nGo",
    "\ufeff---\nx: 1\nname: my-hats\ny: 2\n---\nGo",
  ],
  ["---\nx: 1\n---", "---\nname: my-hats\nx: 1\n---\n"],
])("the name in %j becomes the slug", (text, aligned) => {
  expect(alignSkillFrontmatterName(text, "my-hats")).toBe(aligned);
});
