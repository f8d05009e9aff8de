import blank from "./seeds/blank.json" with { type: "json" };
import marketingSite from "./seeds/marketing-site.json" with { type: "json" };
import stockTracker from "./seeds/stock-tracker.json" with { type: "json" };
import tanstackStarter from "./seeds/tanstack-starter.json" with { type: "json" };
import todoApp from "./seeds/todo-app.json" with { type: "json" };

/** The catalog of templates that ships with the application. */
export const SEED_TEMPLATE_FILES: readonly unknown[] = [blank, marketingSite, stockTracker, tanstackStarter, todoApp];
