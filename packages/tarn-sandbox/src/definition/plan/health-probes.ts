import type { AppConfig } from "../apps-config.ts";

/** How long an app that does not pass its checks may still be starting. */
export const READINESS_GRACE_SECONDS = 180;

export type HealthProbe =
  /** "reachable" takes any answer that is no failure of the server. */
  | { kind: "http"; path: string; accept: "reachable" | "success" }
  /** Null when nobody said which port. */
  | { kind: "tcp"; port: number | null }
  /** A file in the app's folder. */
  | { kind: "exists"; path: string };

/** What must pass for an app to count as ready. One without any is ready as soon as it runs. */
export function appHealthProbes({ port, health }: Pick<AppConfig, "port" | "health">): HealthProbe[] {
  const ofKind = <Kind extends AppConfig["health"][number]["kind"]>(kind: Kind) =>
    health.filter((check): check is Extract<typeof check, { kind: Kind }> => check.kind === kind);
  const endpoints = ofKind("endpoint");
  const ports = ofKind("tcp");
  const answers = port !== null && endpoints.length + ports.length === 0;
  return [
    ...(answers ? [{ kind: "http", path: "/", accept: "reachable" } as const] : []),
    ...endpoints.map(({ path }) => ({ kind: "http", path, accept: "success" }) as const),
    ...ports.map((check) => ({ kind: "tcp", port: check.port ?? port }) as const),
    ...ofKind("exists"),
  ];
}

/** Whether an HTTP status is what the probe waits for; null or 0 when there was no answer. */
export function httpStatusPasses(accept: "reachable" | "success", status: number | null): boolean {
  if (!status) return false;
  return accept === "reachable" ? status < 500 : status >= 200 && status < 300;
}

/** What to call an app or a service that does not pass now. */
export function failingAppStatus({ wasReady, ageSeconds }: { wasReady: boolean; ageSeconds: number }) {
  return wasReady || ageSeconds >= READINESS_GRACE_SECONDS ? "unhealthy" : "starting";
}

export function serviceStartFailure(name: string, reason: string): string {
  return `service ${name} failed to start: ${reason}`;
}
