/*
 * Answers what has been spent and sets the budgets, both straight from the controller's `spend`,
 * whose result is the reply.
 */
import { spendBudgetsSchema } from "#ipc/usage.ts";
import type { OperationEntries } from "./entry.ts";
import { noInput, storeEntry } from "./entry.ts";

export const spendOperations = {
  spendOverview: storeEntry(noInput, ({ spend }) => spend.overview()),
  setSpendBudgets: storeEntry(spendBudgetsSchema, ({ spend }, budgets) => spend.setBudgets(budgets)),
} satisfies OperationEntries;
