/*
 * Tests the controller from outside, through the messages it exchanges with its parent and the
 * data directory it leaves behind. Most tests start it on a temporary folder, and some prepare or
 * alter the SQLite file first to bring about a certain start. Where one controller follows another
 * on the same folder, the first must have let go of the data before the next can open it.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { expect, test, vi } from "vitest";
import { APPLICATION_CONTROLLER, RunningController, startController } from "#test/controller.ts";
import { Conversation } from "#test/conversation.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const start = (dataDir: string) => startController(dataDir, {}, APPLICATION_CONTROLLER);

const invalid = { ok: false, error: "Invalid local controller request." };

test("a new data directory is served at once, and malformed messages are answered when they can be", async () => {
  await using controller = new RunningController(await temporaryFolder(), {}, APPLICATION_CONTROLLER);
  expect(await controller.next()).toEqual({ ready: true });

  const request = { type: "operation", operation: "getInstallation" };
  // Each of these has a usable id, so each gets an error reply under that id. The name "toString"
  // is one that plain objects inherit, so a careless lookup by operation name would find
  // something.
  const malformed = [
    { id: 1, request: { ...request, operation: "toString" } },
    { id: 2, request: { ...request, at: 0 } },
    { id: 3, request, at: 0 },
    { id: 4 },
  ];
  // None of these ids can be answered: negative, fractional, a string, and one past the largest
  // safe integer. They are sent first, so a reply to one would take a place among the five awaited
  // below.
  const unreadable = [-1, 1.5, "5", 2 ** 53].map((id) => ({ id, request }));
  for (const message of [...unreadable, ...malformed, { id: 5, request }]) controller.send(message);
  const replies = [];
  while (replies.length < 5) replies.push(await controller.next());
  expect(replies).toEqual([
    ...malformed.map(({ id }) => ({ id, reply: invalid })),
    { id: 5, reply: { ok: true, value: { installationId: expect.any(String) } } },
  ]);
});

test("what is stored outlives a controller that was killed, and a close gives the data free", async () => {
  const dataDir = await temporaryFolder();
  const first = await start(dataDir);
  await first.request("setSetting", { key: "theme", value: "dark" });
  // No close comes before the kill, so the setting must already be stored when its request is
  // answered.
  await first.kill();

  await using second = await start(dataDir);
  expect(await second.request("getSetting", { key: "theme" })).toEqual({ found: true, value: "dark" });
  await expect(second.request("setSetting", { key: "a key", value: 1 })).rejects.toMatchObject({
    acceptance: "rejected",
  });
  // Closing twice at once is allowed. The second controller stays in scope until the test ends, so
  // it is this close, not its disposal, that lets the third one open the folder.
  expect(await Promise.all([second.close(), second.close()])).toEqual([[], []]);
  await expect(second.request("getInstallation")).rejects.toThrow("The local controller is closed.");
  await using third = await start(dataDir);
  // Refused until the work of the start is done.
  await vi.waitFor(async () => expect(await third.request("maintenanceShutdown")).toBe(null));
});

test("an older database announces its migration first", async () => {
  const dataDir = await temporaryFolder();
  const first = await start(dataDir);
  await first.close();
  await first.kill();
  const database = new DatabaseSync(join(dataDir, "local.sqlite"));
  // Only the version number goes back; the tables stay as the first controller left them. That
  // controller has ended by now, so nobody else holds the file.
  database.exec("PRAGMA user_version = 56");
  database.close();

  await using controller = new RunningController(dataDir, {}, APPLICATION_CONTROLLER);
  expect([await controller.next(), await controller.next(), await controller.next()]).toEqual([
    { startup: "migration" },
    { startup: "starting" },
    { ready: true },
  ]);
});

test("a controller over data of a newer version says that no other start will help", async () => {
  const dataDir = await temporaryFolder();
  const database = new DatabaseSync(join(dataDir, "local.sqlite"));
  // The file holds no tables, so the number alone has to stop the start.
  database.exec("PRAGMA user_version = 9999");
  database.close();
  await using controller = new RunningController(dataDir, {}, APPLICATION_CONTROLLER);
  // Messages that come before the failure are passed over.
  const failure = await controller.next((message) => "startupFailed" in message);
  expect(failure).toEqual({ startupFailed: expect.stringContaining("Install the newest Tarnwick"), isLasting: true });
});

test("a controller that cannot open its data says why and ends, although main still holds the channel", async () => {
  const dataDir = await temporaryFolder();
  await using _owner = await start(dataDir);
  // Forked directly, so that the test can read stderr and the exit code. The parent never
  // disconnects the channel, so the exit has to come from the child itself.
  const second = fork(APPLICATION_CONTROLLER, [dataDir], {
    serialization: "advanced",
    stdio: ["ignore", "ignore", "pipe", "ipc"],
  });
  // All three are awaited together, because the message or the exit could pass unheard while
  // another was awaited.
  const [errors, [message], [code]] = await Promise.all([
    text(second.stderr!),
    once(second, "message"),
    once(second, "exit"),
  ]);
  const reason = "Another live controller owns this local app storage. Close it before opening again.";
  expect(errors).toContain(`Local controller startup failed: ${reason}\n`);
  // There is no isLasting here, unlike with newer data: a later start can succeed once the owner
  // is gone.
  expect(message).toEqual({ startupFailed: reason });
  expect(code).toBe(1);
});

test("a prompt without a model ends at once, and says so", async () => {
  await using controller = await start(await temporaryFolder());
  const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path: await temporaryFolder() });
  const conversation = new Conversation(controller);
  // The run is accepted and gets an id; that no model was chosen shows only in how it ends.
  const runId = await conversation.start(projectId, [[]]);
  await conversation.ended(runId);
  const reason = "Choose a model for this run.";
  expect(await conversation.endOf(runId)).toEqual(["error", reason, "LOCAL_PROVIDER_UNAVAILABLE"]);
});
