/*
 * Runs the generated script in a real bash and checks its exit status and output.
 */
import { spawnSync } from "node:child_process";
import { expect, test } from "vitest";
import { rootCommandsScript } from "./install-script.ts";

test("a command that reads its input takes nothing of the commands behind it", () => {
  // `read` meets /dev/null and fails, so without `|| true` the -e shell would stop there.
  const script = rootCommandsScript(["read -r answer || true\necho 'it''s on'", "exit 7", "echo never"]);
  const { status, stdout } = spawnSync("bash", { input: script, encoding: "utf8" });
  expect([status, stdout]).toEqual([7, "its on\n"]);
});
