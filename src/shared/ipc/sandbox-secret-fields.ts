import { z } from "zod";
import { sandboxSecretRequestSchema } from "#shared/events/asks.ts";
import { SECRET_NAME } from "#shared/product/secret-name.ts";

export const SECRET_VALUE_MAX = 16_384;

/** Who receives a saved value: every thread of the project, or one thread. */
export const sandboxSecretScopeSchema = z.enum(["project", "thread"]);
/** The repository folder that a value belongs to; "." is the repository at the project's root. */
export const sandboxSecretRepoSchema = z.string().regex(/^(?!\.\.$)[A-Za-z0-9._-]{1,100}$/);
export const sandboxSecretAppSchema = sandboxSecretRequestSchema.shape.app;
export const sandboxSecretValueSchema = z.string().min(1).max(SECRET_VALUE_MAX);

/** A saved sandbox secret with its plaintext, as it passes from main to the controller. */
export const sandboxSecretSchema = z.strictObject({
  scope: sandboxSecretScopeSchema,
  repo: sandboxSecretRepoSchema,
  /** Null for a value that all apps of the repository share. */
  app: sandboxSecretAppSchema.nullable(),
  name: z.string().regex(SECRET_NAME),
  value: sandboxSecretValueSchema,
});
export type SandboxSecret = z.infer<typeof sandboxSecretSchema>;

/** Which of the saved secrets is meant. */
export const savedSecretSchema = sandboxSecretSchema.omit({ value: true });
export type SavedSecret = z.infer<typeof savedSecretSchema>;
