/*
 * Checks the manifest schema and the answer check on the same small choice of two options. The
 * first table feeds whole manifests to the schema and compares the joined issue messages; the
 * second parses one field and asks whether a value answers it.
 */
import { expect, test } from "vitest";
import { ArtifactFeedbackManifest, validArtifactValue } from "./feedback-manifest.ts";

const options = [
  { id: "a", label: "A" },
  { id: "b", label: "B" },
];
const field = (kind: string, more: object = {}) => ({ id: "f", label: " Hats ", kind, ...more });
/**
 * Goes through the schema, so the answers below are tried against a field that a real manifest
 * could hold.
 */
const choice = (kind: string) => ArtifactFeedbackManifest.parse({ fields: [field(kind, { options })] }).fields[0]!;

test.each([
  ["no questions", [], null],
  ["a proposal within its bounds", [field("number", { min: 1, max: 5, proposed: 5 })], null],
  ["a proposal beyond them", [field("number", { min: 1, max: 5, proposed: 7 })], "Invalid proposed value for f."],
  ["bounds that exclude all", [field("number", { min: 2, max: 1 })], "Minimum must not exceed maximum."],
  ["nothing to rank", [field("ranking")], "Options are required."],
  ["one option twice", [field("choice", { options: [...options, options[0]] })], "Option IDs must be unique."],
  ["one question twice", [field("text"), field("text")], "Field IDs must be unique."],
  ["too many", Array.from({ length: 81 }, (_, id) => ({ ...field("text"), id: `f${id}` })), "<=80"],
])("a manifest with %s", (_, fields, refusal) => {
  const { error } = ArtifactFeedbackManifest.safeParse({ fields });
  // Without an error the left side is null, and a null `refusal` short-circuits to null, so
  // accepted manifests are compared as null with null.
  expect(error?.issues.map(({ message }) => message).join() ?? null).toEqual(
    refusal && expect.stringContaining(refusal),
  );
});

test.each([
  ["choice", "a", true],
  ["choice", "A", false],
  ["multi-choice", [], true],
  ["multi-choice", ["b", "a"], true],
  ["multi-choice", ["a", "a"], false],
  ["ranking", ["b", "a"], true],
  ["ranking", ["a"], false],
  ["ranking", null, false],
])("an answer to a %s question: %j", (kind, value, fits) => {
  expect(validArtifactValue(choice(kind), value)).toBe(fits);
});
