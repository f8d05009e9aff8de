import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { Database } from "../database.ts";
import { GoalCriteria } from "./goal-criteria.ts";
import { GoalFinder } from "./goal-finder.ts";
import { GoalRows } from "./goal-rows.ts";
import { GoalStates } from "./goal-states.ts";
import { GoalTurns } from "./goal-turns.ts";
import { StoppedGoals } from "./stopped-goals.ts";

function goalParts(database: Database) {
  const rows = new GoalRows(database);
  const finder = new GoalFinder({ database, rows });
  const states = new GoalStates({ database, rows });
  return [
    finder,
    states,
    new GoalTurns({ database, rows }),
    new GoalCriteria({ database, rows, finder, states }),
    new StoppedGoals({ database, rows, finder, states }),
  ] as const;
}

export interface LocalGoals extends MethodsOf<ReturnType<typeof goalParts>> {}

/** The store of each thread's standing goal. Each of its rules stands in the part that is named after it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class LocalGoals {
  constructor(database: Database) {
    offerMethods(this, goalParts(database));
  }
}
