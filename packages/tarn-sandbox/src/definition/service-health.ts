import type { ServiceHealthcheck } from "./apps-config.ts";

/** What Docker takes for what a health check leaves out. */
export const SERVICE_HEALTH_DEFAULTS = { intervalMs: 30_000, timeoutMs: 30_000, retries: 3, startPeriodMs: 0 };
const SERVICE_HEALTH_WAIT_MAX_MS = 600_000;

/** How long a service may take to start whose check says nothing about time. */
const UNTIMED_START = { text: "90s", ms: 90_000 };

/** What Docker says of a health check that it can't run, because the image has no shell. */
export const SERVICE_HEALTH_SHELL_MISSING_RE =
  /\/bin\/sh": executable file not found|\/bin\/sh: no such file or directory/;

const UNIT_MS = { ns: 1e-6, us: 1e-3, µs: 1e-3, ms: 1, s: 1_000, m: 60_000, h: 3_600_000 };
const DURATION_RE = /^(?:\d+(?:\.\d+)?(?:ns|us|µs|ms|s|m|h))+$/;

/** The milliseconds of a duration as Docker takes it, such as "1m30s"; null for none, and for what is no duration. */
export function goDurationMs(text: string | undefined): number | null {
  const duration = text?.trim() ?? "";
  if (!DURATION_RE.test(duration)) return null;
  let ms = 0;
  for (const [, amount, unit] of duration.matchAll(/([\d.]+)([^\d.]+)/g))
    ms += Number(amount) * UNIT_MS[unit as keyof typeof UNIT_MS];
  return ms > 0 ? ms : null;
}

/** A text as one word of a shell command. */
export function shellQuote(text: string): string {
  return /^[A-Za-z0-9_./:=@%+-]+$/.test(text) ? text : `'${text.replaceAll("'", `'"'"'`)}'`;
}

/** The shell command of a health check; null when it has none, "none" when it switches the image's own check off. */
export function serviceHealthCommand(test: readonly string[]): string | "none" | null {
  const [first, ...rest] = test;
  if (first === undefined) return null;
  if (first === "NONE") return "none";
  if (first === "CMD-SHELL") return rest.join(" ").trim() || null;
  if (first === "CMD") return rest.map(shellQuote).join(" ") || null;
  return rest.length === 0 ? first.trim() || null : test.map(shellQuote).join(" ");
}

function checksHealth(healthcheck: ServiceHealthcheck | null): healthcheck is ServiceHealthcheck {
  const command = healthcheck && serviceHealthCommand(healthcheck.test);
  return command !== null && command !== "none";
}

function setsTiming({ interval, startPeriod }: ServiceHealthcheck): boolean {
  return goDurationMs(interval) !== null || goDurationMs(startPeriod) !== null;
}

/** What makes Docker run the health check of a service. */
export function serviceHealthcheckFlags(healthcheck: ServiceHealthcheck | null): string[] {
  const command = healthcheck && serviceHealthCommand(healthcheck.test);
  if (!command) return [];
  if (command === "none") return ["--no-healthcheck"];
  const flags = ["--health-cmd", command];
  for (const [flag, text] of [
    ["--health-interval", healthcheck.interval],
    ["--health-timeout", healthcheck.timeout],
    ["--health-start-period", healthcheck.startPeriod],
  ] as const)
    if (text !== undefined && goDurationMs(text) !== null) flags.push(flag, text);
  if (!setsTiming(healthcheck)) flags.push("--health-start-period", UNTIMED_START.text);
  if (healthcheck.retries) flags.push("--health-retries", String(healthcheck.retries));
  return flags;
}

/** How long Docker may take for its verdict on a service, in milliseconds; null when it has none to give. */
export function serviceHealthWaitMs(healthcheck: ServiceHealthcheck | null): number | null {
  if (!checksHealth(healthcheck)) return null;
  if (!setsTiming(healthcheck)) return UNTIMED_START.ms;
  const { intervalMs, timeoutMs, retries, startPeriodMs } = SERVICE_HEALTH_DEFAULTS;
  const attempt = (goDurationMs(healthcheck.interval) ?? intervalMs) + (goDurationMs(healthcheck.timeout) ?? timeoutMs);
  const start = goDurationMs(healthcheck.startPeriod) ?? startPeriodMs;
  return Math.min(SERVICE_HEALTH_WAIT_MAX_MS, Math.ceil(start + ((healthcheck.retries || retries) + 1) * attempt));
}
