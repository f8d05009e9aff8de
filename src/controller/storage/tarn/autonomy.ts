import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { Database } from "../database.ts";
import { TarnAdmission } from "./admission.ts";
import { AutonomySettings } from "./autonomy-settings.ts";
import { AutonomyViews } from "./autonomy-view.ts";
import type { RunPrices } from "./budget.ts";
import { TarnAutonomyBudget } from "./budget.ts";
import type { TarnClock } from "./clock.ts";
import { TarnCycles } from "./cycles.ts";
import { TarnReviews } from "./reviews.ts";
import { RunningWork } from "./running-work.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopes } from "./scopes.ts";
import { TurnCycles } from "./turn-cycles.ts";
import type { TurnQueue } from "./turn-queue.ts";

type AutonomyStores = {
  database: Database;
  scopes: TarnScopes;
  topics: ScopeTopics;
  turns: TurnQueue;
  prices: RunPrices;
  clock: TarnClock;
};

function autonomyParts(stores: AutonomyStores) {
  const settings = new AutonomySettings(stores);
  const cycles = new TarnCycles(stores);
  const budget = new TarnAutonomyBudget({ ...stores, settings });
  const admission = new TarnAdmission({ ...stores, settings, cycles, budget });
  const running = new RunningWork({ ...stores, settings, cycles, budget });
  const reviews = new TarnReviews({ ...stores, settings, cycles, admission });
  const turnCycles = new TurnCycles({ ...stores, settings, cycles, reviews });
  const views = new AutonomyViews({ ...stores, settings, cycles, admission, budget });
  return [settings, budget, admission, running, reviews, turnCycles, views] as const;
}

export interface LocalTarnAutonomy extends MethodsOf<ReturnType<typeof autonomyParts>> {}

/**
 * How much Tarn does without the person: its settings, its reviews and its money, scope by scope. All of it is
 * synchronous, so that nothing can change between a check and what the check allows.
 */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class LocalTarnAutonomy {
  readonly #clock: TarnClock;

  constructor(stores: AutonomyStores) {
    this.#clock = stores.clock;
    offerMethods(this, autonomyParts(stores));
  }

  currentTime(): string {
    return this.#clock.instant();
  }
}
