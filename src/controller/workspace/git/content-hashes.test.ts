import { expect, test } from "vitest";
import { ContentHashes } from "./content-hashes.ts";

const stat = { dev: 1, ino: 2, size: 3, mode: 0o100644, mtimeMs: 10_000, ctimeMs: 20_000 };

test("a hash holds until the file's status changes in any way", () => {
  const hashes = new ContentHashes();
  hashes.set("/a", stat, "hash", 23_000);
  expect(hashes.get("/a", { ...stat })).toBe("hash");
  for (const field of Object.keys(stat)) expect(hashes.get("/a", { ...stat, [field]: 9 }), field).toBeNull();
});

test("a file that changed just before its status was taken is not remembered", () => {
  const hashes = new ContentHashes();
  hashes.set("/a", stat, "old", 23_000);
  hashes.set("/a", stat, "new", 22_999);
  expect(hashes.get("/a", stat)).toBeNull();
});

test("the files hashed longest ago are forgotten first", () => {
  const hashes = new ContentHashes();
  for (let file = 0; file < 200_000; file++) hashes.set(`/${file}`, stat, "hash", 30_000);
  hashes.set("/0", stat, "again", 30_000);
  hashes.set("/more", stat, "hash", 30_000);
  expect(["/0", "/1", "/2", "/more"].map((path) => hashes.get(path, stat))).toEqual(["again", null, "hash", "hash"]);
});
