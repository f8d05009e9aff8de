/*
 * Checks how `failureReply` turns anything thrown into the reply for an operation. Each row runs
 * for two operations: the reply for `renameProject` carries `acceptance`, the one for `getProject`
 * does not.
 */
import { expect, test } from "vitest";
import { z } from "zod";
import { UnavailableOperation } from "#ipc/envelope.ts";
import { DOCKER_DISK_FULL } from "#sandbox/adapters/docker/docker-program.ts";
import { Refusal } from "#shared/refusal.ts";
import { failureReply } from "./failure-reply.ts";

class ProjectRefused extends Refusal {}

/**
 * Both fields fail at once, "ab" being over one character and "" under one, so the reply has to
 * join two messages.
 */
const failedCheck = z
  .strictObject({ name: z.string().max(1, "The name is too long."), path: z.string().min(1, "Choose a folder.") })
  .safeParse({ name: "ab", path: "" }).error;

// Refusals and failed checks are "rejected"; other errors are "unknown", since they do not tell
// whether anything was done. The last row is cut from 5,000 to 4,096 characters.
test.each([
  ["a refusal", new ProjectRefused("Taken."), "Taken.", "rejected"],
  ["a failed check", failedCheck, "The name is too long. Choose a folder.", "rejected"],
  ["any other error", new Error("Disk full."), "Disk full.", "unknown"],
  ["Docker's full disk", new Error("mkdir /var/lib: no space left on device"), DOCKER_DISK_FULL, "unknown"],
  [
    "a file that is in iCloud alone",
    Object.assign(new Error("Unknown system error -11, read"), { code: "Unknown system error -11" }),
    "A file is in iCloud and does not come from there now. Have Finder download it, then try again.",
    "unknown",
  ],
  ["what is no error", "text", "The local operation failed.", "unknown"],
  ["a long message", new Error("x".repeat(5_000)), "x".repeat(4_096), "unknown"],
])("%s", (_name, raised, error, acceptance) => {
  expect(failureReply("renameProject", raised)).toEqual({ ok: false, error, acceptance });
  expect(failureReply("getProject", raised)).toEqual({ ok: false, error });
});

test("what this build does not offer is told as such", () => {
  // `unavailable` takes the place of `acceptance`, even for `renameProject`.
  const reply = { ok: false, error: "This is not available in Tarnwick yet.", unavailable: true };
  expect(failureReply("renameProject", new UnavailableOperation())).toEqual(reply);
});
