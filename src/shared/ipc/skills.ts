import { z } from "zod";
import { noRequest, operation } from "./envelope.ts";

/** How many imported skills a device keeps. */
export const LOCAL_SKILL_LIMIT = 200;
/** Room for the built-in skills beside a full library. */
const BUILT_IN_SKILL_LIMIT = 20;

/** An imported skill by its id, or a built-in one by its slug. */
export const skillRefSchema = z.string().regex(/^(?:upload:[0-9a-f-]{36}|first-party:[a-z0-9-]{1,64})$/);

const skillSlugSchema = z.string().min(1).max(64);
const skillNameSchema = z.string().min(1).max(200);
export const MAX_SKILL_PATHS = 500;
export const SKILL_PATH_MAX = 1_024;
/** Paths relative to the skill's folder. */
const skillFilesSchema = z.array(z.string().max(SKILL_PATH_MAX)).max(MAX_SKILL_PATHS);

export const localSkillSchema = z.strictObject({
  ref: skillRefSchema,
  origin: z.enum(["upload", "first-party"]),
  /** The `/<slug>` token that names the skill in a prompt. */
  slug: skillSlugSchema,
  name: skillNameSchema,
  description: z.string().max(2_000),
  enabled: z.boolean(),
  enabledByDefault: z.boolean(),
  fileCount: z.int().min(0),
  byteSize: z.int().min(0),
  /** The folder that it was imported from, only to be shown; null for a built-in skill. */
  sourcePath: z.string().max(4_096).nullable(),
  /** When it was imported; null for a built-in skill. */
  updatedAt: z.string().nullable(),
});
export type LocalSkill = z.infer<typeof localSkillSchema>;

export const localSkillImportSchema = z.strictObject({
  skill: localSkillSchema,
  /** The binary and hidden files that were left out. */
  skipped: skillFilesSchema,
});
export type LocalSkillImport = z.infer<typeof localSkillImportSchema>;

export const localSkillContentSchema = z.strictObject({
  ref: skillRefSchema,
  slug: skillSlugSchema,
  name: skillNameSchema,
  /** SKILL.md as stored. */
  content: z.string(),
  files: skillFilesSchema,
});
export type LocalSkillContent = z.infer<typeof localSkillContentSchema>;

export const skills = {
  "skills.list": operation(noRequest, z.array(localSkillSchema).max(LOCAL_SKILL_LIMIT + BUILT_IN_SKILL_LIMIT)),
  /** Main asks the person for the folder; a closed chooser answers null. */
  "skills.import": operation(noRequest, localSkillImportSchema.nullable()),
  "skills.setEnabled": operation(z.strictObject({ ref: skillRefSchema, enabled: z.boolean() }), localSkillSchema),
  "skills.remove": operation(z.strictObject({ ref: skillRefSchema }), z.strictObject({ removed: z.boolean() })),
  "skills.read": operation(z.strictObject({ ref: skillRefSchema }), localSkillContentSchema),
};
