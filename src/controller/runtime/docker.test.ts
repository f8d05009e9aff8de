/*
 * Runs `machineDocker` against a shell script in Docker's place: before it exists, once it does,
 * and after a drain.
 */
import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { machineDocker } from "./docker.ts";

test("Docker is found by the next command after it was installed, unless there is to be none", async () => {
  const program = join(await temporaryFolder(), "docker");
  // Both finders read this variable when called, so setting it is all that installing takes.
  // `none` is given null, which keeps it from calling its finder.
  let installed: string | null = null;
  const docker = machineDocker({}, undefined, () => installed);
  const none = machineDocker({}, null, () => installed);
  const missing = "Docker is not installed. Install Docker (or OrbStack), then check again.";
  await expect(docker.run(["version"])).rejects.toThrow(missing);

  await writeFile(program, "#!/bin/sh\necho $1 1.0\n");
  await chmod(program, 0o755);
  installed = program;
  expect(await docker.run(["version"])).toMatchObject({ code: 0, stdout: "version 1.0\n" });
  expect(docker.binary).toBe(program);
  await expect(none.run(["version"])).rejects.toThrow(missing);
  // Comes last, since a drained runner refuses further commands. Nothing is running, so both
  // counts are 0.
  expect(await docker.run.drain(1_000)).toEqual({ finished: 0, stopped: 0 });
  await expect(docker.run(["version"])).rejects.toThrow("The host is closing");
});
