/*
 * Plays fourteen simulated days on a FailingDatabase, once for each seed, and expects that no
 * problem was recorded.
 */
import { expect, test, vi } from "vitest";
import { FailingDatabase } from "#test/failing-database.ts";
import { setClock } from "#test/model-catalog.ts";
import { TarnMonth } from "#test/tarn-month.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

test.each([1, 2])("whatever happens in two weeks, Tarn keeps to its limits and forgets nobody (%i)", async (seed) => {
  setClock("2026-01-01T00:00:00Z");
  using database = new FailingDatabase();
  const folder = await temporaryFolder();
  const month = new TarnMonth({ folder, seed, days: 14, database, setClock: (now) => vi.setSystemTime(now) });
  await month.live();
  // Compared as an object, so that a failing test prints the problems themselves.
  expect(Object.fromEntries(month.problems)).toEqual({});
});
