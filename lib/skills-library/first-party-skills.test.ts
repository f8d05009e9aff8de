/*
 * Holds the built-in skills to the rules for imported ones, and runs the shell script that one of
 * them contains.
 */
import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import { describeSkillFolder } from "./describe-skill-folder.ts";
import { FIRST_PARTY_SKILLS } from "./first-party-skills.ts";

test("each built-in skill is one that could be imported", () => {
  for (const skill of FIRST_PARTY_SKILLS) {
    const { name, description } = describeSkillFolder(skill, skill.slug);
    expect({ name, description }).toEqual({ name: skill.name, description: skill.description });
  }
});

test("the script that measures contrast does", () => {
  const text = FIRST_PARTY_SKILLS.find(({ slug }) => slug === "unique-design")!.files.get("SKILL.md")!;
  const script = /```sh\n(node .*?)```/s.exec(text)![1]!;
  // The script has to end with two colours of six characters and a line break, which give way to
  // the pair under test; otherwise its own would be measured.
  const measure = (colours: string) => execFileSync("sh", ["-c", script.replace(/\w{6} \w{6}\n$/, colours)]).toString();
  expect([measure("000000 ffffff"), measure("ffffff 767676")]).toEqual(["21.00\n", "4.54\n"]);
});
