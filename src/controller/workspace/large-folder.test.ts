/*
 * Fills a copy with more empty files than a scan lists and puts the file service's queries to it
 * in two rounds. At first the checkpoint does not know the files, so the lists are cut off; then
 * it does, and the one file with text must be found without a cut.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { threadCopy } from "#test/thread-copy.ts";
import { WorkspaceFileService } from "./files/files.ts";

/** One more than a scan lists. */
const FILES = 50_001;

test("a huge folder is listed, searched and compared within limits, and holds nobody up", async () => {
  const workspace = await threadCopy({ empty: "" });
  const { hostPath, checkpoint } = workspace;
  const service = new WorkspaceFileService(
    () => workspace,
    () => ({ place: "sandbox", workspace }),
  );
  for (let file = 0; file < FILES; file++) writeFileSync(join(hostPath, `${file}`), "");
  let turns = 0;
  // The callback gets a turn only when the service lets the event loop go on, so one long
  // synchronous scan would keep the count low.
  const timer = setInterval(() => turns++, 1);

  expect(await service.listDir("", "")).toMatchObject({ entries: { length: 5_000 }, truncated: true });
  const found = await service.search("", "1", { filesOnly: true });
  expect(found).toMatchObject({ entries: { length: 200 }, truncated: true, scanLimitHit: true });
  expect(await service.searchText("", "text")).toMatchObject({ matches: [], truncated: true });
  expect(await service.changes("")).toMatchObject({ files: { length: 2_000 }, truncated: true });

  // A project that the copy started with may have any size.
  const files = Object.fromEntries(Array.from({ length: FILES }, (_, file) => [`${file}`, checkpoint.files["empty"]!]));
  // The empty file's version fits every numbered file, since they are empty too.
  workspace.checkpoint = { ...checkpoint, files: { ...checkpoint.files, ...files } };
  // This is file 50000, the last one written, and now the only one that differs from its version.
  writeFileSync(join(hostPath, `${FILES - 1}`), "text");
  expect(await service.changes("")).toMatchObject({ files: [{ path: `${FILES - 1}` }], truncated: false });
  expect(await service.search("", `${FILES - 1}`, { filesOnly: true })).toMatchObject({
    entries: [{ path: `${FILES - 1}` }],
    scanLimitHit: false,
  });
  expect(await service.searchText("", "text")).toMatchObject({ matches: [{ path: `${FILES - 1}` }], truncated: false });

  clearInterval(timer);
  expect(turns).toBeGreaterThan(50);
});
