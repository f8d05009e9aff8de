/*
 * Runs reclaimPastTurns over five threads with copies, of which one meets its conditions, then
 * checks the disk, the workspace record and the usage list. The other four each break a condition:
 * a live run, a run without a bot, a thread without an agent, and a sandbox not yet removed. At
 * the end the reclaimed thread gets a copy again.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { addProject } from "#test/projects.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { storageUsage } from "../disk-usage.ts";
import { CLEANUP_MESSAGE } from "../reclaim-workspace.ts";
import { reclaimPastTurns } from "./past-turns.ts";

test("the copy of a bot's turn goes once nobody works in it, and no other", async () => {
  const controller = await temporaryController();
  const { database, runs, threads, workspaces } = controller;
  const folder = await temporaryFolder();
  await writeFile(join(folder, "shoes.txt"), "leather");
  const { id: projectId } = await addProject(database, folder);
  const threadWithCopy = async (slug: string | null) => {
    const agent = slug === null ? undefined : { slug, bind() {} };
    const start = { threadId: randomUUID(), projectId, intent: { prompt: "Look" } };
    const { firstRun } = threads.start(start, { agent });
    await controller.prepareWorkspace(firstRun.threadId);
    return firstRun;
  };
  const [past, working, continued, persons, held] = [
    await threadWithCopy("writer"),
    await threadWithCopy("writer"),
    await threadWithCopy("writer"),
    await threadWithCopy(null),
    await threadWithCopy("project_lead"),
  ];
  // The run of working is left out here, so it stays live and holds its copy.
  for (const run of [past, continued, persons, held]) runs.transition(run.id, "cancelled");
  const { run: own } = await controller.submitRun({
    runId: randomUUID(),
    threadId: continued.threadId,
    intent: { prompt: "Go on" },
  });
  // Ended as well, so that what keeps this copy is a run without a bot, not a live one.
  runs.transition(own.id, "cancelled");
  const copyOf = ({ threadId }: { threadId: string }) => workspaces.forThread(threadId)!;
  const receipt = database.sqlite.prepare("INSERT INTO sandboxes VALUES (?, ?, '{}', '')");
  receipt.run(copyOf(held).id, "running");
  receipt.run(copyOf(past).id, "removed");
  const aside = randomUUID();
  workspaces.recordBackup(copyOf(past).id, aside);
  await mkdir(join(database.dataDir, "workspace-recovery", aside), { recursive: true });

  const log = vi.fn();
  await reclaimPastTurns(database, log);
  const isThere = (run: { threadId: string }) => existsSync(dirname(copyOf(run).hostPath));
  expect([past, working, continued, persons, held].map(isThere)).toEqual([false, true, true, true, true]);
  expect(existsSync(join(database.dataDir, "workspace-recovery", aside))).toBe(false);
  // The record outlives the folder. Its error equals the message that the query leaves out, so a
  // later pass does not take it up again.
  expect(copyOf(past)).toMatchObject({ status: "error", error: CLEANUP_MESSAGE, recovery: [] });
  // Errors are caught and logged instead of thrown, so a silent log is what shows that none
  // occurred.
  expect(log).not.toHaveBeenCalled();

  const { workspaces: listed } = await storageUsage(database);
  expect(listed.map(({ threadId }) => threadId)).toEqual([persons.threadId, continued.threadId]);

  // Whoever goes on in the thread gets a new one.
  await controller.prepareWorkspace(past.threadId);
  expect(existsSync(join(copyOf(past).hostPath, "shoes.txt"))).toBe(true);
});
