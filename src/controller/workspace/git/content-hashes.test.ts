/*
 * Checks when a remembered hash is returned, refused or pushed out, with made-up statuses in place
 * of real files.
 */
import { hash } from "node:crypto";
import { expect, test } from "vitest";
import { ContentHashes } from "./content-hashes.ts";

const stat = { dev: 1, ino: 2, size: 3, mode: 0o100644, mtimeMs: 10_000.5, ctimeMs: 20_000.25 };
const [one, other] = [hash("sha256", "one"), hash("sha256", "other")];

test("a hash holds until the file's status changes in any way", () => {
  const hashes = new ContentHashes();
  hashes.set(stat, one, 23_001);
  expect(hashes.get({ ...stat })).toBe(one);
  for (const field of Object.keys(stat)) expect(hashes.get({ ...stat, [field]: 9 }), field).toBeNull();
});

test("a file that changed just before its status was taken is not remembered", () => {
  const hashes = new ContentHashes();
  hashes.set(stat, one, 23_001);
  // The status's latest time is 20000.25. At 23001 the limit is 20001, so the hash is kept; at
  // 23000 it is 20000, and the earlier hash goes too.
  hashes.set(stat, other, 23_000);
  expect(hashes.get(stat)).toBeNull();
});

test("the files added longest ago are forgotten first", () => {
  const hashes = new ContentHashes();
  const file = (ino: number) => ({ ...stat, ino });
  for (let ino = 0; ino < 1_000_000; ino++) hashes.set(file(ino), one, 30_000);
  // Setting a known file again keeps its place in the order, so inode 0 is still the first to go.
  hashes.set(file(0), other, 30_000);
  expect(hashes.get(file(0))).toBe(other);
  hashes.set(file(1_000_000), one, 30_000);
  expect([0, 1, 1_000_000].map((ino) => hashes.get(file(ino)))).toEqual([null, one, one]);
});
