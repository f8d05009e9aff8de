/*
 * Lays out session folders and transcripts for two runs in a temporary folder, then checks that
 * `removeLeft` clears both kinds for the ended one alone.
 */
import { readdirSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { AgentSessions } from "./agent-sessions.ts";

test("what agents left of runs that have ended goes, and a paused run keeps what it goes on with", async () => {
  const dataDir = await temporaryFolder();
  const transcripts = join(dataDir, ".claude/projects/shop");
  await mkdir(transcripts, { recursive: true });
  for (const id of ["ended", "paused"]) {
    await mkdir(join(dataDir, "claude-sessions", id), { recursive: true });
    await writeFile(join(transcripts, `${id}.jsonl`), "");
  }
  // `HOME` is the data directory too, so the transcripts are looked for in the temporary folder
  // and not in the real home.
  await new AgentSessions({ dataDir, env: { HOME: dataDir } }).removeLeft((runId) => runId === "ended");
  expect([readdirSync(join(dataDir, "claude-sessions")), readdirSync(transcripts)]).toEqual([
    ["paused"],
    ["paused.jsonl"],
  ]);
});
