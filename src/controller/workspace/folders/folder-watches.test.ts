/*
 * Checks when `changesUnless` reports a thread's files as changed, by writing to real folders and
 * passing back the last revision it gave. Each test first lets the service settle, makes one
 * change, and waits until the old revision no longer counts. Settling again before the next change
 * matters: otherwise a late effect of the previous one could pass for it.
 */
import { writeFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { threadCopy } from "#test/thread-copy.ts";
import { WorkspaceFileService } from "../files/files.ts";

/** Looks until a look finds nothing new, and gives the revision that it knows then. */
async function settled(service: WorkspaceFileService): Promise<string> {
  // The revision outlives a failed try. The first look passes "" and gets an "ok" reply with a
  // revision, so the expectation fails and `waitFor` tries again with that revision, until the
  // reply is "unchanged".
  let revision = "";
  await vi.waitFor(async () => {
    const reply = await service.changesUnless("thread", revision);
    revision = (reply.status === "ok" && reply.revision) || revision;
    expect(reply).toEqual({ status: "unchanged" });
  });
  return revision;
}
const changedSince = (service: WorkspaceFileService, revision: string) =>
  vi.waitFor(async () => expect(await service.changesUnless("thread", revision)).toMatchObject({ status: "ok" }));

test("the person's folder is another after a change and after a commit, not after a look", async () => {
  const path = join(await temporaryFolder(), "shop");
  await createRepository(path, { "src/cart.ts": "1\n" });
  const place = { place: "directory", path, cwd: path, shellAccess: "workspace" } as const;
  const service = new WorkspaceFileService(
    () => null,
    () => place,
  );
  const first = await settled(service);
  await writeFile(join(path, "src/cart.ts"), "2\n");
  await changedSince(service, first);
  const second = await settled(service);
  // The commit leaves the files as they are and only moves what they are compared with, which must
  // count as a change too.
  runGit(path, "commit", "--all", "--message=Two");
  await changedSince(service, second);

  const linked = join(path, "../linked");
  runGit(path, "worktree", "add", linked);
  // The service's callback returns this same object, so assigning to it moves the thread into the
  // linked worktree. The reply for that folder is expected to carry no revision.
  Object.assign(place, { path: linked });
  expect(await service.changesUnless("thread", "")).not.toHaveProperty("revision");
});

test("what is ignored makes no difference, until it is ignored no more", async () => {
  const path = join(await temporaryFolder(), "shop");
  await createRepository(path, { ".gitignore": "out\n", "a.ts": "" });
  await mkdir(join(path, "out"));
  await writeFile(join(path, "out/log"), "1");
  const place = { place: "directory", path, cwd: path, shellAccess: "workspace" } as const;
  const service = new WorkspaceFileService(
    () => null,
    () => place,
  );
  const first = await settled(service);
  await writeFile(join(path, "out/log"), "2");
  // Asked once and without waiting, since nothing is expected to happen.
  expect(await service.changesUnless("thread", first)).toEqual({ status: "unchanged" });
  await writeFile(join(path, ".gitignore"), "");
  await changedSince(service, first);
  // Emptying `.gitignore` is a change of its own. Only after it has settled does the next write
  // show that `out/log` now counts.
  const second = await settled(service);
  await writeFile(join(path, "out/log"), "3");
  await changedSince(service, second);
});

test("a copy is another after a change in a new folder, and when it is compared with something else", async () => {
  const copy = await threadCopy({ "a.ts": "1\n" });
  const service = new WorkspaceFileService(
    () => copy,
    () => ({ place: "sandbox", workspace: copy }),
  );
  const first = await settled(service);
  // Git doesn't list an empty folder, yet its creation has to be noticed, and so does the file
  // written into it afterwards.
  await mkdir(join(copy.hostPath, "new"));
  await changedSince(service, first);
  const second = await settled(service);
  await writeFile(join(copy.hostPath, "new/b.ts"), "");
  await changedSince(service, second);
  await settled(service);
  const prepared = service.prepared("thread")!;
  const followed = () => service.allChanges(prepared, { isFollowed: true });
  // `toBe` compares identity: while nothing changes, followed calls share one result instead of
  // reading again.
  expect(await followed()).toBe(await followed());
  // One that decides something does not wait to be told.
  writeFileSync(join(copy.hostPath, "a.ts"), "2\n");
  // The synchronous write leaves no turn of the event loop before this call, so no notice of the
  // change can have been handled when it starts. It must find the edit by itself.
  expect((await service.allChanges(prepared)).files).toMatchObject([{ path: "a.ts" }, { path: "new/b.ts" }]);
  expect((await followed()).files).toHaveLength(2);
  const fourth = await settled(service);
  // The new checkpoint has the same contents but is another object, and that alone makes the known
  // revision outdated.
  Object.assign(copy, { checkpoint: { ...copy.checkpoint } });
  expect(await service.changesUnless("thread", fourth)).toMatchObject({ status: "ok" });
});
