/*
 * Builds the reference text for the apps file by filling the slots of a Markdown template with
 * limits, defaults and name lists taken from the modules that define them, so a changed constant
 * reaches the text without an edit to the template.
 */
import { fillSlots } from "#lib/text-slots.ts";
import { EXPOSED_TO_BROWSERS, SET_BY_SANDBOX } from "#shared/product/secret-name.ts";
import { sandboxFile } from "../sandbox-file.ts";
import { DEFAULT_SCREEN } from "./desktop.ts";
import { SERVICE_HEALTH_DEFAULTS } from "./service-health.ts";
import { SERVICE_MAX_CPUS, SERVICE_MAX_MEMORY } from "./service-limits.ts";
import { DEFAULT_SERVICE_CPUS, DEFAULT_SERVICE_MEMORY } from "./service-run.ts";
import { SUPABASE_OUTPUTS } from "./supabase-config.ts";

const listed = (names: Iterable<string>) => Array.from(names, (name) => `\`${name}\``).join(", ");

/** What agents read who write an apps file: an example of every key, the rules, and why they are. */
export function appsYamlReference(): string {
  const { intervalMs, timeoutMs, retries } = SERVICE_HEALTH_DEFAULTS;
  // The keys here are the slot names, so renaming one means changing the template too. Health
  // times are held in milliseconds and shown in seconds: an interval of 5000 would read "5s".
  return fillSlots("The apps file's reference", sandboxFile("definition/reference.md"), {
    default_cpus: DEFAULT_SERVICE_CPUS,
    max_cpus: String(SERVICE_MAX_CPUS),
    default_memory: DEFAULT_SERVICE_MEMORY,
    max_memory: SERVICE_MAX_MEMORY,
    health_defaults: `${intervalMs / 1_000}s, ${timeoutMs / 1_000}s and ${retries} retries`,
    screen: `${DEFAULT_SCREEN.width}x${DEFAULT_SCREEN.height}`,
    outputs: listed(SUPABASE_OUTPUTS),
    browser_prefixes: listed(EXPOSED_TO_BROWSERS),
    sandbox_names: listed(SET_BY_SANDBOX),
  });
}
