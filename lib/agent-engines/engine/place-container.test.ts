/*
 * Kills an engine process in the middle of a command and looks in the container for what is left
 * of it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";
import { docker } from "#test/docker-engine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { hasSandboxImage, startContainer } from "#test/tool-calls.ts";

test.skipIf(!hasSandboxImage())("a command ends with all that it started when the engine is killed", async () => {
  const container = startContainer(await temporaryFolder());
  // With setsid one sleep leaves the shell's session, and if only the other were killed, the shell
  // would go on to the next.
  const script = `
    import { ContainerPlace } from ${JSON.stringify(join(import.meta.dirname, "place-container.ts"))};
    const place = new ContainerPlace({ container: "${container}", environment: process.env });
    await place.run("setsid sleep 4321 & sleep 1234; sleep 1234");`;
  const engine = spawn(process.execPath, ["--input-type=module", "--eval", script], { stdio: "inherit" });
  // Started apart from the command, this one has to survive.
  docker("exec", "--detach", container, "sleep", "5678");
  const sleeping = () =>
    docker("exec", container, "ps", "-eo", "args")
      .split("\n")
      .filter((line) => /^sleep \d+$/.test(line))
      .sort();
  await expect.poll(sleeping).toEqual(["sleep 1234", "sleep 4321", "sleep 5678"]);
  // SIGKILL leaves the engine no moment to clean up, so the guard in the container must notice
  // that its input has ended.
  engine.kill("SIGKILL");
  await once(engine, "exit");
  await expect.poll(sleeping).toEqual(["sleep 5678"]);
});
