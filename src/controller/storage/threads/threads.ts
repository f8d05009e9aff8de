/*
 * Joins the parts of the thread store into one object, so that callers deal with a single
 * `Threads`. Both the type and the constructor draw on `threadParts`, so a part added to its list
 * shows up in the two together.
 */
import type { MethodsOf } from "../../base/parts.ts";
import { offerMethods } from "../../base/parts.ts";
import type { ThreadHolds } from "../../base/thread-holds.ts";
import type { Database } from "../database.ts";
import type { Projects } from "../projects.ts";
import type { Runs } from "../runs/runs.ts";
import type { Settings } from "../settings.ts";
import { StarterChoices } from "./starter-choices.ts";
import { ThreadFinder } from "./thread-finder.ts";
import { ThreadSettings } from "./thread-settings.ts";
import { ThreadStarts } from "./thread-starts.ts";
import { ThreadTitles } from "./thread-titles.ts";

type ThreadStores = { database: Database; holds: ThreadHolds; settings: Settings; projects: Projects; runs: Runs };

/**
 * The finder and the choices are built first because later parts share those same instances. The
 * incoming `settings` is renamed to `stored`, which leaves the name free for the threads' own
 * settings.
 */
function threadParts({ holds, settings: stored, ...stores }: ThreadStores) {
  const { database } = stores;
  const finder = new ThreadFinder({ database, holds });
  const choices = new StarterChoices(stored);
  const settings = new ThreadSettings({ database, finder });
  return [
    finder,
    choices,
    settings,
    new ThreadTitles({ database, choices }),
    new ThreadStarts({ ...stores, finder, choices, settings }),
  ] as const;
}

/**
 * Merges with the class below, since TypeScript cannot see methods that a constructor puts on
 * `this`.
 */
export interface Threads extends MethodsOf<ReturnType<typeof threadParts>> {}

/** The store of every thread. Each of its rules stands in the part that is named after it. */
// biome-ignore lint/suspicious/noUnsafeDeclarationMerging: the constructor offers exactly these methods
export class Threads {
  constructor(stores: ThreadStores) {
    offerMethods(this, threadParts(stores));
  }
}
