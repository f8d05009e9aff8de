/** How many warnings about an apps file a status carries, and how many characters each has. */
export const ENVIRONMENT_WARNINGS_MAX = 20;
export const ENVIRONMENT_WARNING_MAX = 1_000;

/**
 * What else a status of a thread's environment carries at most: items of a list, characters of a text. Apps files set
 * no such limits, and a status beyond one of them reaches no window, so whoever makes a status cuts it to these.
 */
export const ENVIRONMENT_LIMITS = {
  apps: 64,
  services: 64,
  repositories: 100,
  setupLogs: 264,
  setupUnits: 65,
  secrets: 200,
  divergences: 100,

  appDir: 1_024,
  hostUrl: 2_048,
  serviceName: 64,
  image: 500,
  note: 500,
  appsFilePath: 200,
  invalidMessage: 2_000,
  message: 1_000,
  repository: 200,
  setupLogName: 120,
  secretName: 128,
  secretHint: 300,
  buildLabel: 300,
  buildStep: 20,

  /** The log lines that can be asked for, and what each is cut to. */
  logLines: 500,
  logLine: 2_000,
  /** One log as a text; its end is kept. */
  logContent: 262_144,
} as const;
