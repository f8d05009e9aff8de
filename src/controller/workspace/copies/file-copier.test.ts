import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { FileCopier } from "./file-copier.ts";

test("a file whose content is in iCloud is left out, and the others are copied", async () => {
  const folder = await temporaryFolder();
  const filesPath = join(folder, "copy");
  const root = join(folder, "source");
  fs.mkdirSync(root);
  for (const name of ["away", "here"]) fs.writeFileSync(join(root, name), name);
  const away = fs.statSync(join(root, "away")).ino;
  const { readSync } = fs;
  vi.spyOn(fs, "readSync").mockImplementation((file, ...where) => {
    if (fs.fstatSync(file).ino !== away) return readSync(file, ...(where as [Buffer]));
    throw Object.assign(new Error("Unknown system error -11, read"), { errno: -11, code: "Unknown system error -11" });
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const copier = new FileCopier({ filesPath, objectsPath: null, knownObjectsPath: null, isStopped: () => false });
  const tasks = ["away", "here"].map((path) => ({ path, source: { root, path }, known: null, blob: null }));
  expect(copier.copy(tasks)).toMatchObject([
    { kind: "refused", reason: "It is in iCloud and not on this Mac." },
    { kind: "file" },
  ]);
  expect(fs.readdirSync(filesPath)).toEqual(["here"]);
});
