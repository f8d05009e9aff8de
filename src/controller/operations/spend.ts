import { spendBudgetsSchema } from "#ipc/usage.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput, storeEntry } from "./entry.ts";

export const spendOperations = {
  spendOverview: storeEntry(noInput, ({ spend }) => spend.overview()),
  setSpendBudgets: entry(spendBudgetsSchema, ({ spend }, budgets) => spend.setBudgets(budgets)),
} satisfies OperationEntries;
