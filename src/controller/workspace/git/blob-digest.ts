import type { Hash } from "node:crypto";
import { createHash } from "node:crypto";

/** Computes the id that Git gives to a content of `size` bytes, in the form of an id of the same repository. */
export function blobDigest(size: number | bigint, id: string): Hash {
  return createHash(id.length === 40 ? "sha1" : "sha256").update(`blob ${size}\0`);
}
