/*
 * Exercises a controller on a temporary data folder at three edges: when maintenance is refused,
 * where a listener's failure ends up, and what a close still achieves when its parts fail. The
 * first test moves one controller from idle to busy and back, so its steps depend on their order.
 */
import { expect, test, vi } from "vitest";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Controller } from "./controller.ts";

test("maintenance waits for admitted operations, live runs and a close", async () => {
  const controller = await temporaryController();
  const busy = /^Finish or cancel active runs/;
  controller.assertMaintenanceIdle();

  // The action has nothing to do, yet the operation counts as admitted until its promise settles,
  // so the check must come before the await.
  const operation = controller.admit(() => {});
  expect(() => controller.assertMaintenanceIdle()).toThrow(busy);
  await operation;

  const { sqlite } = controller.database;
  // Written straight to the tables, so no admitted operation is open and the queued row alone
  // makes the check refuse.
  sqlite.exec(`
    INSERT INTO projects (id, name, slug, created_at) VALUES ('p', 'P', 'p', '');
    INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES ('t', 'p', '', '', '');
    INSERT INTO runs (id, thread_id, request_hash, intent_json, status, prompt, submitted_at)
    VALUES ('r', 't', '', '{}', 'queued', '', '');
  `);
  expect(() => controller.assertMaintenanceIdle()).toThrow(busy);
  sqlite.exec("UPDATE runs SET status = 'done'");
  controller.assertMaintenanceIdle();

  // Not awaited, because the refusal has to hold from the call on.
  void controller.close();
  expect(() => controller.assertMaintenanceIdle()).toThrow(busy);
});

test("a listener's failure is logged and reaches no operation, and a later listener replaces it", async () => {
  const log = vi.fn();
  const controller = await temporaryController({ log });
  // Nobody listens yet, so "a" must leave no log entry; the exact two entries expected below
  // include that.
  controller.notifyAccepted("a");
  controller.onRunAccepted(() => {
    throw new Error("Not started.");
  });
  controller.onThreadChanged(async () => {
    throw new Error("Not announced.");
  });
  controller.notifyAccepted("b");
  controller.notifyChanged("b");
  // The second listener rejects its promise, which reaches the log only after `notifyChanged` has
  // returned.
  await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(2));
  expect(log.mock.calls).toEqual([
    ["Starting an accepted run failed.", new Error("Not started.")],
    ["Announcing a thread change failed.", new Error("Not announced.")],
  ]);

  const accepted = vi.fn();
  controller.onRunAccepted(accepted);
  // Only "c" arrives: neither "a" nor "b" is kept for a later listener.
  controller.notifyAccepted("c");
  expect(accepted.mock.calls).toEqual([["c"]]);
});

test("a close ends the database, also when the log fails", async () => {
  const dataDir = await temporaryFolder();
  const controller = await Controller.open(dataDir, {
    log() {
      throw new Error("No space.");
    },
  });
  // Both the closer and the log that would report it fail here, and the report must still name the
  // closer.
  controller.registerCloser("engine", () => Promise.reject(new Error("Stuck.")));
  expect(await controller.close()).toEqual({ failures: [{ name: "engine", reason: new Error("Stuck.") }] });
  await (await Controller.open(dataDir)).close();
});
