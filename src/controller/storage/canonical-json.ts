import { createHash } from "node:crypto";

/**
 * A value's one JSON text: without white space, the members of every object in the order of their names,
 * and none that has no value.
 */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item ?? null)).join(",")}]`;
  if (typeof value !== "object" || value === null) return JSON.stringify(value);
  // Written out, because an object made in sorted order would still put names like "10" first.
  const members = Object.entries(value)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([name, member]) => `${JSON.stringify(name)}:${canonicalJson(member)}`);
  return `{${members.join(",")}}`;
}

/** Stored with what a request made, it tells a repeated request from another one that came with the same id. */
export function requestHash(request: object): string {
  return createHash("sha256").update(canonicalJson(request)).digest("hex");
}
