import { type Destination, decoded, destinationPath, LOCAL_FEATURES } from "./destinations.ts";
import { DEFAULT_SETTINGS_SECTION, localSettingsSections } from "./settings-sections.ts";

/** Completes addresses that name no host. Nothing answers there. */
export const PLACEHOLDER_ORIGIN = "https://tarn.invalid";

const destinations = new Map<string, Destination>([
  ["/app/thread", { kind: "threads" }],
  ["/app/thread/ask", { kind: "new-thread", projectId: null }],
  ["/app/settings", { kind: "settings", section: DEFAULT_SETTINGS_SECTION }],
  ...localSettingsSections.map(({ id }): [string, Destination] => [
    `/app/settings/${id}`,
    { kind: "settings", section: id },
  ]),
  ...LOCAL_FEATURES.map((id): [string, Destination] => [`/app/${id}`, { kind: "feature", id }]),
]);

/** Where a path of the cloud app leads in this window, or null when it has no fixed place here. */
export function appPathDestination(path: string): Destination | null {
  return destinations.get(path) ?? null;
}

/**
 * The hash route for an address of the cloud app, in which texts name places. What this window does not have
 * leads to a page that says so; any other text is returned as it is.
 */
export function resolveAppPath(text: string): string {
  if (!URL.canParse(text, PLACEHOLDER_ORIGIN)) return text;
  const { pathname, search, hash } = new URL(text, PLACEHOLDER_ORIGIN);
  const path = pathname.replace(/^\/app\/@[^/]+/, "/app").replace(/\/+$/, "");

  const destination = appPathDestination(decoded(path) ?? path);
  if (destination) return `#${destinationPath(destination)}${search}${hash}`;
  const item = /^\/app\/((?:thread|forum)\/[^/]+)$/.exec(path)?.[1];
  if (item) return `#/${item}${search}${hash}`;
  const rest = /^\/app\/(.+)$/.exec(path)?.[1];
  return rest ? `#/feature/${encodeURIComponent(rest)}` : text;
}
