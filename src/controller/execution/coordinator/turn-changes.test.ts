/*
 * Exercises `TurnChanges` over real folders with a mocked bus, once where the first reading of the
 * folder never ends and once where a thread's own copy is compared without Git.
 */
import { execFileSync } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { threadCopy } from "#test/thread-copy.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { TurnChanges } from "./turn-changes.ts";

test("a run can end while Git hangs over its folder", async () => {
  // Git opens `.gitignore` when it lists untracked files, and opening a pipe that has no writer
  // blocks.
  const root = await createRepository(join(await temporaryFolder(), "app"), {});
  // Whoever reads it waits for a writer.
  execFileSync("mkfifo", [join(root, ".gitignore")]);
  const publish = vi.fn();
  const changes = new TurnChanges({ bus: { publish } as Partial<RunBus> as RunBus, log() {}, copyOf: () => null });
  changes.begin("r", root);
  // Not awaited yet, since it waits for the hanging baseline. `forget` aborts that reading, the
  // baseline becomes null, and so there is nothing to publish.
  const measured = changes.publishMeasuredChanges("r");
  await changes.forget("r");
  await measured;
  expect(publish).not.toHaveBeenCalled();
});

test("a run in a thread's own copy tells what it changed, though no Git is there", async () => {
  const copy = await threadCopy({ "a.txt": "a\n" });
  const publish = vi.fn();
  const changes = new TurnChanges({ bus: { publish } as Partial<RunBus> as RunBus, log() {}, copyOf: () => copy });
  // The root must equal the copy's `hostPath`; any other root would be read through Git.
  changes.begin("r", copy.hostPath);
  // Without this wait the baseline might already hold the new line, and no change would be found.
  await changes.ready("r");
  await writeFile(join(copy.hostPath, "a.txt"), "a\nb\n");
  await changes.publishMeasuredChanges("r");
  const files = [{ path: "a.txt", kind: "modify", additions: 1, deletions: 0 }];
  expect(publish).toHaveBeenCalledExactlyOnceWith("r", { kind: "file.changes", data: { files } });
});
