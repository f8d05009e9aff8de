import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noRequest, operation } from "./envelope.ts";
import { localProjectSchema } from "./projects.ts";

export const templateSlugSchema = z.string().regex(/^[a-z0-9][a-z0-9-]{0,99}$/);

/** A project to begin with. */
export const localTemplateSchema = z.strictObject({
  /** The same as the slug, which stays when the rest is edited. */
  id: templateSlugSchema,
  slug: templateSlugSchema,
  name: z.string().min(1).max(200),
  description: z.string().max(4_000).nullable(),
  examplePrompts: z.array(z.string().max(4_000)).max(20),
  repos: z
    .array(
      z.strictObject({
        fullName: z.string().regex(/^[A-Za-z0-9_.-]+\/[A-Za-z0-9_.-]+$/),
        /** It is there to be read, not to be changed. */
        isContext: z.boolean(),
      }),
    )
    .max(20),
});
export type LocalTemplate = z.infer<typeof localTemplateSchema>;

export const templates = {
  "templates.list": operation(noRequest, z.array(localTemplateSchema).max(200)),
  /** Main asks the person for the folder; a closed chooser answers null. */
  "templates.use": operation(
    z.strictObject({ templateId: templateSlugSchema }),
    z.strictObject({ project: localProjectSchema, threadId: uuidSchema }).nullable(),
  ),
};
