import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { TurnChanges } from "./turn-changes.ts";

test("a run can end while Git hangs over its folder", async () => {
  const root = await createRepository(join(await temporaryFolder(), "app"), {});
  // Whoever reads it waits for a writer.
  execFileSync("mkfifo", [join(root, ".gitignore")]);
  const publish = vi.fn();
  const changes = new TurnChanges({ publish } as Partial<RunBus> as RunBus, () => {});
  changes.begin("r", root);
  const measured = changes.publishMeasuredChanges("r");
  await changes.forget("r");
  await measured;
  expect(publish).not.toHaveBeenCalled();
});
