import { createHash } from "node:crypto";

const MAX_NAME = 64;

/** Providers refuse a whole request over a name that is too long or has other characters. */
export function acceptableToolName(name: string): string {
  const plain = name.replace(/[^\w-]/g, "_");
  if (plain.length <= MAX_NAME) return plain;
  const mark = createHash("sha256").update(name).digest("hex").slice(0, 8);
  return `${plain.slice(0, MAX_NAME - mark.length - 1)}_${mark}`;
}
