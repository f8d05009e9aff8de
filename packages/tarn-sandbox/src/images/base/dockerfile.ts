import { createHash } from "node:crypto";
import { sandboxFile } from "../../sandbox-file.ts";

/** From what the base image is built. */
export const L0_DOCKERFILE = sandboxFile("images/base/Dockerfile");

/** Tells images apart by what they were built from. Comments, empty lines and trailing blanks do not count. */
export function dockerfileSha(text: string): string {
  const lines = text
    .split("\n")
    .map((line) => line.trimEnd())
    .filter((line) => line && (!/^\s*#/.test(line) || /^#\s*(syntax|escape|check)=/.test(line)));
  return createHash("sha256")
    .update(lines.map((line) => `${line}\n`).join(""))
    .digest("hex")
    .slice(0, 16);
}
