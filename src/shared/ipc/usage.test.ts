/*
 * Tries budgets on the request schema of `usage.budgets.set`: both fields must be present, each
 * null or from 0 to 1,000,000 inclusive.
 */
import { expect, test } from "vitest";
import { usage } from "./usage.ts";

test.each([
  [{ dailyUsd: 0, monthlyUsd: null }, true],
  [{ dailyUsd: 1_000_000, monthlyUsd: 0.5 }, true],
  [{ dailyUsd: null }, false],
  [{ dailyUsd: -1, monthlyUsd: null }, false],
  [{ dailyUsd: 1_000_000.5, monthlyUsd: null }, false],
  [{ dailyUsd: Number.POSITIVE_INFINITY, monthlyUsd: null }, false],
])("budgets %o", (budgets, fits) => {
  expect(usage["usage.budgets.set"].request.safeParse(budgets).success).toBe(fits);
});
