import { z } from "zod";

/** Checks a value from outside and gives it as the schema does: trimmed, with its defaults filled in. */
export function checked<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  return schema.parse(value, { error: brokenRule });
}

/** Names the field that broke a rule. Rules with a sentence of their own are not asked here. */
const brokenRule: z.core.$ZodErrorMap = (issue) => {
  const rule = z.config().localeError?.(issue);
  const text = typeof rule === "string" ? rule : rule?.message;
  return issue.path?.length ? `${issue.path.join(".")}: ${text}` : text;
};
