/*
 * Follows a question from its text to the reply: splitting a numbered list, laying out the form,
 * joining the answers, and taking in pictures.
 */
import { expect, test } from "vitest";
import { addAnswerImages } from "./answer-images.ts";
import { splitNumberedQuestions } from "./numbered-questions.ts";
import { answerText, questionForm } from "./question-form.ts";

test("a numbered list of questions gets a place for each answer", () => {
  const text = "Two things:\n\n1. Which **colour**?\n2. How many?\n\nThanks.";
  expect(splitNumberedQuestions(text)).toEqual({
    before: "Two things:\n\n",
    questions: ["1. Which **colour**?", "2. How many?"],
    after: "\n\nThanks.",
  });
  // The split keeps the numbers of the items, and the form takes them off.
  expect(questionForm({ token: "t", prompt: text }).questions.map((question) => question.text)).toEqual([
    "Which **colour**?",
    "How many?",
  ]);
});

// In turn: an item without a question mark, a single item, a list without numbers, two lists, and
// no list at all.
test.each(["1. Red?\n2. No question", "1. Only one?", "- a?\n- b?", "1. a?\n2. b?\n\nand\n\n1. c?\n2. d?", "What?"])(
  "%o stays one question",
  (text) => {
    expect(splitNumberedQuestions(text)).toBeNull();
  },
);

test("the answer says what was chosen and written, each under its question", () => {
  const one = questionForm({ token: "t", prompt: "Which?", options: ["Red", "Blue"] }).questions;
  expect(answerText(one, [{ chosen: ["Red"], note: " but dark " }])).toBe("Red\nbut dark");
  const several = [..."ab"].map((text) => ({ text: `${text}?`, choices: [], multiple: true }));
  // The missing second reply counts as empty, so its question is left out of the text.
  const replies = [{ chosen: ["x", "y"], note: "" }, undefined!];
  expect(answerText(several, replies)).toBe("1. a?\nx, y");
});

test("pictures are added until one is wrong, and the last problem is told", async () => {
  const file = (name: string, type = "image/png", size = 1) => new File([new Uint8Array(size)], name, { type });
  const read = async ({ name }: File) => {
    if (name === "broken") throw new Error("unreadable");
    return `data:${name}`;
  };
  const add = async (...files: File[]) => {
    const { images, message } = await addAnswerImages([], files, read);
    return [images.length, message];
  };
  // The fifth file meets the full answer and ends the loop, so the sixth is not looked at.
  expect(await add(...Array.from({ length: 6 }, () => file("a")))).toEqual([
    4,
    "An answer can include up to 4 images.",
  ]);
  // Exactly the limit is still accepted; one byte more, as below, is not.
  expect(await add(file("a", "image/png", 5_242_880))).toEqual([1, ""]);
  // The small file after the refused one is still added, and its success does not clear the
  // message.
  expect(await add(file("big", "image/png", 5_242_881), file("a"))).toEqual([1, "big is larger than 5 MB."]);
  // Both fail, and the failed reading comes last, so its message replaces the one about the type.
  expect(await add(file("a.svg", "image/svg+xml"), file("broken"))).toEqual([0, "Could not read broken."]);
});
