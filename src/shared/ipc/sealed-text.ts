import { z } from "zod";

/** A secret as main sealed it with the keychain, in base64. The controller stores nothing else of it. */
export const sealedTextSchema = z
  .string()
  .max(64_000)
  .regex(/^[A-Za-z0-9+/]+={0,2}$/);
