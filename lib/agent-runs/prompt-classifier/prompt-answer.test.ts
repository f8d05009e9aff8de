/*
 * Checks how a model's answer becomes a classification: which values are kept, which forms of
 * answer are understood, and what the prompt fills in. Most cases go through `read`, which gives
 * an empty prompt unless one is named; the name helpers are also called directly where a single
 * rule matters.
 */
import { expect, test } from "vitest";
import { normalizeBranchName, stripToProjectName } from "./names.ts";
import { readPromptAnswer } from "./prompt-answer.ts";

const read = (answer: string, prompt = "") => readPromptAnswer(answer, prompt);

test("a whole answer is taken as it is, but for what cannot be used", () => {
  // Every odd value here meets its own rule: 7 is no string, "Code" and "code" become one entry,
  // and the string "true" is not the boolean, so `malicious` stays false. `fanout` comes out true
  // although the answer denies it, because "start a new thread" in the prompt is enough.
  const answer = {
    intent: "implementing",
    taskSize: "large",
    modifies: ["Code", "code", 7, " Slack "],
    branchName: "Fix: Login—Button!",
    title: "Fix login button.",
    malicious: "true",
    fanout: false,
    model: " Opus  4.5 ",
  };
  expect(read(JSON.stringify(answer), "Fix it, then start a new thread")).toEqual({
    intent: "implementing",
    taskSize: "large",
    modifies: ["code", "slack"],
    branchName: "fix-login-button",
    malicious: false,
    title: "Fix login button",
    projectName: "Fix Login Button",
    subdomain: "fix-login-button",
    fanout: true,
    buildPlan: false,
    requestedModel: "Opus 4.5",
  });
});

test.each([
  ['{"intent":" Implementing "}', "implementing", []],
  ['Sure:\n```json\n{"intent":"research","modifies":["x"]}\n``` {', "research", ["x"]],
  ['{"mode":"research"}', "research", []],
  ["Implementing.", "implementing", ["code"]],
  ["**asking**, since it wants to know", "asking", []],
  ["I think asking", undefined, undefined],
  ["", undefined, undefined],
])("%j is %s", (answer, intent, modifies) => {
  const classified = read(answer);
  expect(classified?.intent).toBe(intent);
  expect(classified?.modifies).toEqual(modifies);
});

test("what the answer lacks is made from the prompt", () => {
  const names = (prompt: string, answer = "asking") => {
    const { title, branchName, projectName, subdomain } = read(answer, prompt)!;
    return [title, branchName, projectName, subdomain];
  };
  // Without a prompt the title falls back to "New thread", and the project name is made from that
  // title.
  expect(names("")).toEqual(["New thread", "thread", "New Thread", "thread"]);
  expect(names("  please fix   the login. It fails on Safari")).toEqual([
    "Please fix the login",
    "please-fix-the-login-it",
    "Fix The Login",
    "please-fix-the-login-it",
  ]);
  // "No" has two letters, one below the minimum for a title, so the prompt is used.
  expect(names("Make a shop", '{"intent":"asking","title":"No"}')[0]).toBe("Make a shop");
  // NFKD splits the ï into an i and a mark, and the mark turns into a hyphen. "nai-ve-" takes 7 of
  // the 50 characters, which leaves 43.
  expect(normalizeBranchName(`naïve ${"a".repeat(60)}`, "")).toBe(`nai-ve-${"a".repeat(43)}`);
});

test.each([
  ["I want to build a weather dashboard for farmers", "Weather Dashboard For Farmers"],
  ["Could you please help me set up the blog, which sells hats", "Blog"],
  ["make me an app so that I can sell", "App"],
  ["do", ""],
])("%s is the project %s", (text, name) => {
  expect(stripToProjectName(text)).toBe(name);
});

// In the third row the full stop keeps "spawn" from reaching "thread", as the pattern does not
// cross the end of a sentence.
test.each([
  ["Fan out over the files", true, false],
  ["One thread for each of these bugs", true, false],
  ["Spawn workers. Keep this thread", false, false],
  ["Go ahead and build that nice plan", false, true],
  ["Implement it", false, true],
  ["Plan the building", false, false],
])("%s: threads %s, plan %s", (prompt, fanout, buildPlan) => {
  expect(read("asking", prompt)).toMatchObject({ fanout, buildPlan });
});
