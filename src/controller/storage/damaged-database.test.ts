/*
 * Overwrites a closed database with random bytes and expects the sentence that sends the person to
 * the backups.
 */
import { randomBytes } from "node:crypto";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { Database } from "./database.ts";

test.each([
  ["as a whole", 0],
  ["in a page that nothing reads at the start", 4_096],
])("a database that is damaged %s leads to the backups", async (_, from) => {
  const database = await temporaryDatabase();
  database.close();
  const file = await open(join(database.dataDir, "local.sqlite"), "r+");
  const { size } = await file.stat();
  // From 4,096 on, the header at the start of the file stays whole.
  await file.write(randomBytes(size - from), 0, size - from, from);
  await file.close();
  // Opening and reading stand in one function because the damage may show in either, and both must
  // lead to the same sentence.
  const read = async () => {
    const opened = await Database.open(database.dataDir);
    onTestFinished(() => opened.close());
    return opened.sqlite.prepare("SELECT * FROM threads").all();
  };
  const failure = await read().catch((error: unknown) => error);
  expect(sentenceOf(failure, "")).toContain("Go to Settings → Backups to restore a backup.");
});
