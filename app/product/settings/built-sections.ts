/** The sections that have something to set. The others of the settings have no page in this window. */
export const builtSections = [
  "ai",
  "projects",
  "appearance",
  "thread-defaults",
  "installations",
  "account",
  "mcp",
  "usage",
  "storage",
  "backups",
] as const;
export type BuiltSection = (typeof builtSections)[number];
