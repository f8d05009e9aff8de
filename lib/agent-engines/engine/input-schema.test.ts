/*
 * Compares the whole schema derived from one sample input, so that a limit or field too many fails
 * as much as one missing.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { inputSchemaOf, NOT_TOLD } from "./input-schema.ts";

test("models read what a tool takes in few words", () => {
  // Of the shared fields only times differs, by its description, which therefore moves into the
  // list of kinds. Wash and dry take the same and share a line there.
  const step = z.discriminatedUnion("kind", [
    z.object({ kind: z.literal("fold"), hat: z.string().min(1), times: z.int().optional().describe("Once.") }),
    z.object({ kind: z.enum(["wash", "dry"]), hat: z.string().min(1) }),
    z
      .object({ kind: z.literal("wait"), times: z.int(), for: z.string().optional().describe("Whom.") })
      .describe("Sit."),
  ]);
  const input = z.object({
    steps: z.array(step),
    form: z.object({ lining: z.string(), tag: z.string().optional().meta(NOT_TOLD) }),
    old: z.string().optional().meta(NOT_TOLD),
  });
  // The question marks carry what required can't say for the merged object: hat is needed by three
  // kinds, but not by wait.
  expect(inputSchemaOf({ input })).toEqual({
    type: "object",
    properties: {
      steps: {
        type: "array",
        items: {
          type: "object",
          properties: {
            kind: {
              type: "string",
              enum: ["fold", "wash", "dry", "wait"],
              description: "fold: hat, times? (Once.)\nwash, dry: hat\nwait: times, for?. Sit.",
            },
            hat: { type: "string" },
            times: { type: "integer" },
            for: { type: "string", description: "Whom." },
          },
          required: ["kind"],
        },
      },
      form: { type: "object", properties: { lining: { type: "string" } }, required: ["lining"] },
    },
    required: ["steps", "form"],
  });
});
