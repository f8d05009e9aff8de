/*
 * Checks how builds are kept by project and tier, which one is shown, and what a waiting run
 * hears. Only Date is faked, so the seconds of a test turn up as start times while promises run as
 * usual.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TierProgress } from "#sandbox/images/tiers/tier-progress.ts";
import { TierBuilds } from "./tier-builds.ts";

beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: 0 }));
afterEach(() => void vi.useRealTimers());

const building: TierProgress = { projectId: "shop", tier: "L1", state: "building", label: "Installing jq" };

test("a build is shown with its beginning, and the tools' before the others", () => {
  const builds = new TierBuilds();
  expect(builds.view("shop")).toBeNull();
  // Gives the view of shop even when the record was for another project.
  const at = (seconds: number, progress: Partial<TierProgress>) => {
    vi.setSystemTime(seconds * 1_000);
    builds.record({ ...building, ...progress });
    return builds.view("shop");
  };
  at(1, {});
  expect(at(2, { step: "2/3" })).toMatchObject({ step: "2/3", startedAt: "1970-01-01T00:00:01.000Z" });
  expect(at(3, { tier: "L2" })).toMatchObject({ tier: "L1" });
  // L1 no longer builds, so L2 comes forward with its own start.
  const ready = at(4, { state: "ready", label: "Ready" });
  expect(ready).toMatchObject({ tier: "L2", startedAt: "1970-01-01T00:00:03.000Z" });
  expect(at(5, { projectId: "other" })).toEqual(ready);
  // From ready back to building is a new build, so the start is 6 and not 1.
  expect(at(6, {})).toMatchObject({ tier: "L1", startedAt: "1970-01-01T00:00:06.000Z" });
});

test("a run that waits for its tools hears of their build alone", async () => {
  const builds = new TierBuilds();
  const heard = vi.fn();
  const outcome = builds.awaitToolchain(
    "shop",
    async () => {
      for (const other of [{ projectId: "other" }, { tier: "L2" } as const, { step: "1/2" }])
        builds.record({ ...building, ...other });
      return true;
    },
    heard,
  );
  expect(await outcome).toBe("built");
  // Comes after the wait, so heard must still have one call.
  builds.record(building);
  expect(heard.mock.calls).toEqual([["Installing jq (step 1/2)"]]);
  expect(await builds.awaitToolchain("shop", async () => true, heard)).toBe("ready");
  expect(await builds.awaitToolchain("shop", async () => false, heard)).toBe("failed");
});
