/*
 * Checks that a host port held by one workspace is refused to another, and that a move frees the
 * old port.
 */
import { expect, test } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Sandboxes } from "./sandboxes.ts";

test("a host port belongs to one workspace, which keeps it", async () => {
  const database = await temporaryDatabase();
  const [first, second] = addWorkspaces(database, 2);
  const sandboxes = new Sandboxes(database);
  sandboxes.recordPort(first!, 3000, 40_000, false, "");
  expect(() => sandboxes.recordPort(second!, 3000, 40_000, false, "")).toThrow("Host port 40000 is already recorded.");
  // The move changes the existing row, so container port 3000 keeps a single mapping and 40000 is
  // free again.
  sandboxes.recordPort(first!, 3000, 40_001, true, "");
  expect(sandboxes.ports(first!)).toEqual([{ containerPort: 3000, hostPort: 40_001 }]);
  expect([40_000, 40_001].map((port) => sandboxes.hostPortRecorded(port))).toEqual([false, true]);
});
