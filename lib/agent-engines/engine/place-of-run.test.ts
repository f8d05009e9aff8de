/*
 * Opens a place on a plain folder and checks from inside it that a run's socket and the agents'
 * session files can't be seen.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { RunPayload } from "../run-payload.ts";
import { writeLimit } from "./place-limit.ts";
import { openPlace } from "./place-of-run.ts";

test.skipIf(!(await writeLimit()))("commands in the person's folder reach no controller and no other run", async () => {
  const [folder, run, sessions] = [await temporaryFolder(), await temporaryFolder(), await temporaryFolder()];
  const files = [join(run, "thread.sock"), join(sessions, "mcp.json")];
  // They must exist, or `test -e` would fail even with nothing hidden.
  for (const file of files) await writeFile(file, "");
  // `openPlace` hides the whole folder around this socket, here `run`.
  const localChannel = { serverUrl: pathToFileURL(files[0]!).href, token: "" };
  // Without `container` in `fork`, the commands run in the folder on this machine.
  const payload = { fork: {}, input: { threadId: "1", workspaceHostPath: folder, localChannel } } as RunPayload;
  const environment = { PATH: process.env["PATH"]!, TARN_CLAUDE_SESSIONS_DIR: sessions };
  const place = await openPlace(payload, environment);
  for (const file of files) expect(await place.run(`test -e ${file}`), file).toMatchObject({ exitCode: 1 });
});
