/*
 * Writes a finished thread into the database with the controller's own storage classes, then
 * starts the application with a link to it and checks that question and answer are shown.
 * `storeThread` starts the thread, moves its run on to running, publishes recorded events and then
 * marks both the run and its stream as ended. It closes the database before the application opens
 * the same folder.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { answeredRun } from "#test/recorded-runs.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ThreadHolds } from "../../src/controller/base/thread-holds.ts";
import { insertAttachmentRows } from "../../src/controller/storage/attachments.ts";
import { Database } from "../../src/controller/storage/database.ts";
import { Projects } from "../../src/controller/storage/projects.ts";
import { Runs } from "../../src/controller/storage/runs/runs.ts";
import { Settings } from "../../src/controller/storage/settings.ts";
import { Threads } from "../../src/controller/storage/threads/threads.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";

/** Leaves a thread behind that ran its first prompt in an earlier session; answers its id. */
async function storeThread(dataDir: string, prompt: string, answer: string): Promise<string> {
  // This has to be the folder that the application itself opens under its data folder, or the
  // thread would not be found.
  const database = await Database.open(join(dataDir, "controller"));
  const runs = new Runs(database, insertAttachmentRows);
  // Put together by hand, as no controller runs yet. Nothing here needs to hear of holds, so their
  // callback does nothing.
  const threads = new Threads({
    database,
    holds: new ThreadHolds(() => {}),
    settings: new Settings(database),
    projects: new Projects(database),
    runs,
  });
  const { id: projectId } = await addProject(database, await temporaryFolder());
  const threadId = randomUUID();
  const { firstRun } = threads.start({ threadId, projectId, place: "directory", intent: { prompt } });
  const bus = createSqliteRunBus(database);
  // The states come one after the other, preparing before running; "done" waits until the events
  // are in.
  for (const status of ["preparing", "running"] as const) runs.transition(firstRun.id, status);
  // Each event is awaited before the next, which keeps them in the order of the recording.
  for (const event of answeredRun(answer, 6_000)) await bus.publish(firstRun.id, event);
  runs.transition(firstRun.id, "done");
  // The stream has an end of its own beside the run's status, and both are set so that nothing of
  // the thread is left open.
  await bus.markComplete(firstRun.id);
  database.close();
  return threadId;
}

describeWith("Chromium", "a thread of an earlier session", () => {
  test("opens from its link with what was asked and answered", async () => {
    const dataDir = join(await temporaryFolder(), "data");
    const threadId = await storeThread(dataDir, "Where is the price worked out?", "In src/cart/shipping.ts.");
    // The link comes with the start of the application, so the thread has to open without a click.
    const application = await startApplication({ dataDir, args: [`tarn-local://thread/${threadId}`] });
    const page = await application.firstPage();
    await page.getByText("In src/cart/shipping.ts.", { exact: true }).waitFor();
    // Playwright matches a name by a part of it, so the heading may or may not keep the question
    // mark.
    expect(await page.getByRole("heading", { level: 1, name: "Where is the price worked out" }).count()).toBe(1);
  });
});
