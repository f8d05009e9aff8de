import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { validateSecretName } from "#shared/product/secret-name.ts";
import { operation } from "./envelope.ts";
import {
  SECRET_VALUE_MAX,
  sandboxSecretAppSchema,
  sandboxSecretRepoSchema,
  sandboxSecretScopeSchema,
  sandboxSecretValueSchema,
} from "./sandbox-secret-fields.ts";
import { sealedTextSchema } from "./sealed-text.ts";

const secretName = z.string().superRefine((name, context) => {
  const verdict = validateSecretName(name);
  if (!verdict.ok) context.addIssue(verdict.message);
});

/** What is wrong with a secret's value, in words for the person, or null. Main asks before it seals the value. */
export function secretValueProblem(value: string): string | null {
  if (value === "") return "Enter a value.";
  if (value.length > SECRET_VALUE_MAX) return `Values are limited to ${SECRET_VALUE_MAX} characters.`;
  return /[\0\r\n]/.test(value) ? "Values must be a single line." : null;
}

/** Where a value belongs. The repository is needed only when the project has several. */
const place = { repo: sandboxSecretRepoSchema.optional(), scope: sandboxSecretScopeSchema };
/** A run's question for a secret, for as long as it waits. */
const question = z.strictObject({ runId: uuidSchema, token: z.string().min(1).max(500) });

/** What the form for an asked secret offers. */
export const sandboxSecretContextSchema = z.strictObject({
  projectRepoCount: z.int().min(0).max(100),
  /** The repositories that define the app that asks. */
  repos: z.array(z.strictObject({ repoId: sandboxSecretRepoSchema, displayName: z.string().max(200) })).max(100),
  canSaveForProject: z.boolean(),
});
export type SandboxSecretContext = z.infer<typeof sandboxSecretContextSchema>;

const savedSecret = z.strictObject({ threadId: uuidSchema, app: sandboxSecretAppSchema, name: secretName, ...place });
const secretAnswer = question.extend(place);

// What the controller gets of a saved secret: main has sealed its value.
export const saveSandboxSecretInput = savedSecret.extend({ ciphertext: sealedTextSchema });
export const saveRunSandboxSecretInput = secretAnswer.extend({ ciphertext: sealedTextSchema });

export const sandboxSecrets = {
  "sandboxSecrets.save": operation(
    savedSecret.extend({ value: sandboxSecretValueSchema }),
    z.strictObject({
      saved: z.literal(true),
      repo: sandboxSecretRepoSchema,
      /** Null for a value that all apps of the repository share. */
      app: sandboxSecretAppSchema.nullable(),
      name: secretName,
      scope: sandboxSecretScopeSchema,
    }),
  ),
  /** Answers the run's question; the app and the name are the question's own. */
  "runs.saveSandboxSecret": operation(
    secretAnswer.extend({ value: sandboxSecretValueSchema }),
    /** The answer is what the run was told, which is never the value. */
    z.strictObject({ accepted: z.literal(true), answer: z.string().max(2_000) }),
  ),
  "runs.sandboxSecretContext": operation(question, sandboxSecretContextSchema),
  "sandboxSecrets.remove": operation(
    savedSecret.extend({ app: sandboxSecretAppSchema.nullable() }),
    z.strictObject({ removed: z.boolean() }),
  ),
};
