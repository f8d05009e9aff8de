/*
 * Child processes write to a data directory and report over IPC what they have stored, and the
 * tests kill them with SIGKILL at random moments. After the child's exit the test opens the same
 * database itself and compares it with the reports. One test repeats this on a directory and
 * carries the reports over from crash to crash. The other hands each new child the last number
 * told, until one child gets to its end.
 */
import { fork } from "node:child_process";
import { randomInt } from "node:crypto";
import { once } from "node:events";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { RunEvent } from "#shared/events/tarn-event.ts";
import type { Progress } from "#test/crash-writer.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Database } from "../storage/database.ts";
import { Runs } from "../storage/runs/runs.ts";
import { Settings } from "../storage/settings.ts";
import { createSqliteRunBus } from "../streams/run-bus.ts";

const writer = join(import.meta.dirname, "../../../test/support/crash-writer.ts");
const teller = join(import.meta.dirname, "../../../test/support/crash-teller.ts");

/** Side by side, each on a data directory of its own. */
const CONTROLLERS = 5;
/**
 * Each crash hits the same directory again, so five controllers make 55 kills in all.
 */
const CRASHES = 11;

test("a controller that is killed at any moment has kept all that it acknowledged", async () => {
  const told = await Promise.all(Array.from({ length: CONTROLLERS }, crashAgainAndAgain));
  // A controller that died before its first acknowledgement every time would leave nothing to
  // compare, and its checks would pass for nothing.
  expect(Math.min(...told)).toBeGreaterThan(0);
});

test("what a window was told of an answer is there after its controller was killed, under the same numbers", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const told: RunEvent[] = [];
  const controllers = { killed: 0, isDone: false };
  while (!controllers.isDone) {
    const child = fork(teller, [dataDir, `${told.at(-1)?.seq ?? 0}`], { execArgv: [] });
    const kill = () => child.kill("SIGKILL");
    onTestFinished(() => void kill());
    // Between 1 and 70 events further on: with 40 told, the kill is set at one of 41 to 110. A
    // child that ends before that is not killed, and the loop stops.
    const last = told.length + 1 + randomInt(70);
    child.on("message", (event: RunEvent) => {
      told.push(event);
      if (told.length === last) setTimeout(kill, Math.random() * 3);
    });
    const [code] = await once(child, "exit");
    // The code is null when a signal ended the child, so a killed one is counted and followed by
    // another.
    controllers.isDone = code === 0;
    if (code === null) controllers.killed += 1;
  }
  expect(controllers.killed).toBeGreaterThan(2);

  const database = await Database.open(dataDir);
  onTestFinished(() => database.close());
  const { id } = database.sqlite.prepare("SELECT id FROM runs").get() as { id: string };
  const stored = createSqliteRunBus(database).read(id, 0, 1_000);
  const plain = ({ seq, kind, data }: Pick<RunEvent, "seq" | "kind" | "data">) => ({ seq, kind, data });
  // Equality works both ways: no told event is lost, doubled or renumbered, and none is stored
  // that was not told.
  expect(told.map(plain)).toEqual(stored.map(({ seq, event }) => plain({ seq, ...event })));
});

/** Gives how many writes were acknowledged. */
async function crashAgainAndAgain(): Promise<number> {
  const dataDir = join(await temporaryFolder(), "controller");
  const acknowledged: Progress[] = [];
  for (let crash = 0; crash < CRASHES; crash++) {
    acknowledged.push(...(await writeUntilKilled(dataDir)));
    const database = await Database.open(dataDir);
    try {
      expectSound(database);
      expectKept(database, acknowledged);
    } finally {
      database.close();
    }
  }
  return acknowledged.length;
}

async function writeUntilKilled(dataDir: string): Promise<Progress[]> {
  const child = fork(writer, [dataDir], { execArgv: [] });
  const kill = () => child.kill("SIGKILL");
  onTestFinished(() => void kill());
  const acknowledged: Progress[] = [];
  // From 0 to 149. The count is compared after a push and so never equals 0; then only the timer
  // below kills.
  const last = randomInt(150);
  child.on("message", (progress: Progress) => {
    acknowledged.push(progress);
    if (acknowledged.length === last) setTimeout(kill, Math.random() * 3);
  });
  // Some do not get as far as that: they die while they open their database.
  if (last < 30) setTimeout(kill, randomInt(400));
  const [code, signal] = await once(child, "exit");
  expect([code, signal]).toEqual([null, "SIGKILL"]);
  return acknowledged;
}

function expectSound({ sqlite }: Database): void {
  expect(sqlite.prepare("PRAGMA integrity_check").all()).toEqual([{ integrity_check: "ok" }]);
  expect(sqlite.prepare("PRAGMA foreign_key_check").all()).toEqual([]);
  const events = sqlite.prepare("SELECT seq, source_key AS source FROM run_events WHERE run_id = ? ORDER BY seq");
  for (const { id, newest } of sqlite.prepare("SELECT id, next_seq AS newest FROM runs").all()) {
    const numbered = Array.from({ length: newest as number }, (_, index) => index + 1);
    // Despite its name, `next_seq` holds the last number given: 3 expects events 1, 2 and 3, and 0
    // expects none.
    expect(events.all(id!)).toEqual(numbered.map((seq) => ({ seq, source: `daemon:1:${seq}` })));
  }
}

function expectKept(database: Database, acknowledged: readonly Progress[]): void {
  const runs = new Runs(database, () => {});
  const stored = new Map(runs.listForThread("t").map((run) => [run.id, run]));
  for (const { runId, newestSeq, hasEnded } of acknowledged) {
    const run = stored.get(runId);
    // More may be stored than acknowledged, since the kill can fall between a write and its
    // message.
    expect(run?.nextSeq).toBeGreaterThanOrEqual(newestSeq);
    if (hasEnded) expect(run?.status).toBe("done");
  }
  const settingsWritten = acknowledged.at(-1)?.settingsWritten ?? 0;
  if (settingsWritten > 0) expect(new Settings(database).get("written")).toBeGreaterThanOrEqual(settingsWritten);
}
