import { z } from "zod";

export const SECRET_VALUE_MAX = 16_384;

/** Who receives a saved value: every thread of the project, or one thread. */
export const sandboxSecretScopeSchema = z.enum(["project", "thread"]);
/** The repository folder that a value belongs to; "." is the repository at the project's root. */
export const sandboxSecretRepoSchema = z.string().regex(/^(?!\.\.$)[A-Za-z0-9._-]{1,100}$/);
export const sandboxSecretAppSchema = z.string().regex(/^[A-Za-z0-9_-]{1,100}$/);
export const sandboxSecretValueSchema = z.string().min(1).max(SECRET_VALUE_MAX);

/** A saved sandbox secret with its plaintext, as it passes from main to the controller. */
export const sandboxSecretSchema = z.strictObject({
  scope: sandboxSecretScopeSchema,
  repo: sandboxSecretRepoSchema,
  /** Null for a value that all apps of the repository share. */
  app: sandboxSecretAppSchema.nullable(),
  name: z.string().regex(/^[A-Z_][A-Z0-9_]{0,127}$/),
  value: sandboxSecretValueSchema,
});
export type SandboxSecret = z.infer<typeof sandboxSecretSchema>;
