/*
 * Defines which questions an artifact revision may ask and which values can answer them. The field
 * schema checks what a question can tell about itself, such as its options and bounds; the
 * manifest schema then checks what needs the whole list or a finished field. Proposals pass
 * through the same function that judges answers, so an agent can't propose what a person couldn't
 * answer.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";

/** What the person answers, and what the agent proposes. */
export const ArtifactValue = z.union([
  z.string().max(16_000),
  z.number(),
  z.boolean(),
  z.array(z.string().max(1_000)).max(200),
  z.null(),
]);
export type ArtifactValue = z.infer<typeof ArtifactValue>;

/**
 * One letter and up to 79 more characters, so an id has 1 to 80. Answers in a response are keyed
 * by this same schema.
 */
export const artifactFieldIdSchema = z.string().regex(/^[a-z][\w.-]{0,79}$/i);

const CHOOSING = ["choice", "multi-choice", "ranking"];

export const ArtifactField = z
  .object({
    id: artifactFieldIdSchema,
    label: z.string().trim().min(1).max(300),
    section: z.string().max(200).optional().meta(NOT_TOLD),
    kind: z.enum(["text", "number", "choice", "multi-choice", "boolean", "ranking"]),
    options: z
      .array(z.object({ id: z.string().min(1).max(100), label: z.string().min(1).max(300) }))
      .max(100)
      .optional()
      .meta(NOT_TOLD),
    proposed: ArtifactValue.optional().meta(NOT_TOLD),
    min: z.number().optional().meta(NOT_TOLD),
    max: z.number().optional().meta(NOT_TOLD),
    unit: z.string().max(50).optional().meta(NOT_TOLD),
  })
  .superRefine(({ kind, options = [], min = -Infinity, max = Infinity }, { addIssue }) => {
    if (CHOOSING.includes(kind) && options.length === 0) addIssue("Options are required.");
    if (hasTwice(options.map(({ id }) => id))) addIssue("Option IDs must be unique.");
    // A missing bound counts as infinite, so one bound alone passes, and so do equal ones.
    if (min > max) addIssue("Minimum must not exceed maximum.");
  });
export type ArtifactField = z.infer<typeof ArtifactField>;

/** The questions that a revision of an artifact puts to the person. Without fields it puts none. */
export const ArtifactFeedbackManifest = z
  .object({ fields: z.array(ArtifactField).max(80) })
  .superRefine(({ fields }, { addIssue }) => {
    if (hasTwice(fields.map(({ id }) => id))) addIssue("Field IDs must be unique.");
    // An absent proposal is fine, but an explicit null is checked and refused, since null answers
    // no kind of question.
    for (const field of fields)
      if (field.proposed !== undefined && !validArtifactValue(field, field.proposed))
        addIssue(`Invalid proposed value for ${field.id}.`);
  });
export type ArtifactFeedbackManifest = z.infer<typeof ArtifactFeedbackManifest>;

/** Whether the value can answer the question. */
export function validArtifactValue(field: ArtifactField, value: ArtifactValue): boolean {
  const options = new Set((field.options ?? []).map(({ id }) => id));
  // An empty list passes, which lets a person choose nothing in a multi-choice question. Unknown
  // ids and repeated ones fail.
  const picks = (values: unknown) =>
    Array.isArray(values) && values.every((id) => options.has(id)) && !hasTwice(values);
  switch (field.kind) {
    case "text":
      return typeof value === "string";
    case "number":
      // Both bounds are inclusive: with 1 to 5, a 5 fits and a 7 doesn't.
      return typeof value === "number" && value >= (field.min ?? -Infinity) && value <= (field.max ?? Infinity);
    case "boolean":
      return typeof value === "boolean";
    case "choice":
      return typeof value === "string" && options.has(value);
    case "multi-choice":
      return picks(value);
    case "ranking":
      // The picks are known and distinct, so an equal count means that every option is ranked: for
      // a and b, `["b", "a"]` fits and `["a"]` doesn't.
      return picks(value) && (value as string[]).length === options.size;
  }
}

/**
 * A set drops repeats: `["a", "a"]` leaves 1 of 2. The schemas call this only while parsing, after
 * the module has loaded, so it can stand below them.
 */
const hasTwice = (ids: readonly unknown[]) => new Set(ids).size < ids.length;
