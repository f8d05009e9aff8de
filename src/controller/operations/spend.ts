import { spendBudgetsSchema } from "#ipc/usage.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput } from "./entry.ts";

export const spendOperations = {
  spendOverview: entry(noInput, (controller) => controller.spend.overview()),
  setSpendBudgets: entry(spendBudgetsSchema, (controller, budgets) => controller.spend.setBudgets(budgets)),
} satisfies OperationEntries;
