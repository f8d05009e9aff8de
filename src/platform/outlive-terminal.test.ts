/*
 * Closes the pipe that a child logs to and checks that the child still reaches its own exit.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";

test("a process goes on writing when nobody reads it any more", async () => {
  const script = `import { outliveTerminal } from ${JSON.stringify(join(import.meta.dirname, "outlive-terminal.ts"))};
    outliveTerminal();
    let lines = 0;
    setInterval(() => ++lines < 20 ? console.error("line") : process.exit(7), 10);`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: ["ignore", "ignore", "pipe"] });
  const exited = once(child, "exit");
  await once(child.stderr, "data");
  // The first line has come, so outliveTerminal has run; later writes fail, and code 7 shows that
  // all 20 ticks passed.
  child.stderr.destroy();
  expect(await exited).toEqual([7, null]);
});
