/*
 * Checks that a failed start of `CodexProgram` leaves neither a process nor a session folder
 * behind, with a shell script in the place of Codex.
 */
import { existsSync, readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { isAlive } from "#test/is-alive.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ToolServer } from "../agents/tool-server.ts";
import { CodexProgram } from "./codex-program.ts";

test("without a server for its tools the agent ends, and its folder goes", async () => {
  const root = await temporaryFolder();
  const binary = join(root, "codex");
  const pidFile = join(root, "pid");
  // `exec` keeps the process id, so the number in the file is that of the sleeping process itself.
  await writeFile(binary, `#!/bin/sh\necho $$ > '${pidFile}'\nexec sleep 600\n`, { mode: 0o755 });
  // Fails only once the script has written its whole id. A failure before that could leave no id
  // to check, and the test would not show that a running agent is ended.
  vi.spyOn(ToolServer, "start").mockImplementation(async () => {
    await vi.waitFor(() => expect(readFileSync(pidFile, "utf8")).toMatch(/^\d+\n$/));
    throw new Error("No port is free.");
  });
  const start = CodexProgram.start({
    binary,
    environment: { PATH: process.env["PATH"]!, HOME: root, TARN_CODEX_SESSIONS_DIR: join(root, "sessions") },
    payload: { input: { queryId: "run" } },
    turn: { runId: "run" },
    signal: new AbortController().signal,
  } as never);
  await expect(start).rejects.toThrow("No port is free.");
  expect(isAlive(Number(readFileSync(pidFile, "utf8")))).toBe(false);
  expect(existsSync(join(root, "sessions", "run"))).toBe(false);
});
