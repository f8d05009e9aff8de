/** The scripted runs that a mock engine can play. */
export const MOCK_FIXTURE_IDS = [
  "text-only",
  "with-permission",
  "with-question",
  "structured-question",
  "with-todos",
  "all-tools",
  "kitchen-sink",
  "failing-run",
] as const;
