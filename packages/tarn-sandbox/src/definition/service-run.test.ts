/*
 * Checks how the YAML settings of a service turn into Docker flags, a health wait and ready ports.
 * Apart from the durations, the cases go through parseAppsYaml first, so the parser's spellings,
 * defaults and limits shape the expected values as well.
 */
import { expect, test } from "vitest";
import type { ServiceConfig } from "./apps-config.ts";
import { parseAppsYaml } from "./parse-apps-yaml.ts";
import { goDurationMs, serviceHealthWaitMs } from "./service-health.ts";
import { serviceReadyPorts, serviceRunFlags } from "./service-run.ts";

/**
 * The settings land inside a flow mapping and must be written in that style. An empty text leaves
 * just a trailing comma, which YAML allows.
 */
function service(settings: string): ServiceConfig {
  return parseAppsYaml(`services: {db: {image: postgres, ${settings}}}`).services[0]!;
}

test.each([
  ["1m30s", 90_000],
  [" 1.5s ", 1_500],
  ["1500us", 1.5],
  ["0s", null],
  ["5", null],
  ["1 m", null],
  ["-1s", null],
  ["", null],
])("the duration %j", (text, ms) => {
  expect(goDurationMs(text)).toBe(ms);
});

test.each<[healthcheck: string, flags: string[], waitMs: number | null]>([
  ["test: NONE", ["--no-healthcheck"], null],
  ["test: [CMD-SHELL, ' ']", [], null],
  ["test: [CMD]", [], null],
  [
    "test: [pg_isready, -U, app], interval: 5s, timeout: 3s, retries: 10",
    [
      ...["--health-cmd", "pg_isready -U app", "--health-interval", "5s", "--health-timeout", "3s"],
      ...["--health-retries", "10"],
    ],
    88_000,
  ],
  [
    "test: [CMD, echo, it's here], timeout: 3s, interval: '5'",
    ["--health-cmd", `echo 'it'"'"'s here'`, "--health-timeout", "3s", "--health-start-period", "90s"],
    90_000,
  ],
  [
    "test: [CMD-SHELL, 'a || exit 1'], start_period: 10s, retries: 0",
    ["--health-cmd", "a || exit 1", "--health-start-period", "10s"],
    250_000,
  ],
  ["test: a, interval: 1h", ["--health-cmd", "a", "--health-interval", "1h"], 600_000],
])("the health check {%s}", (settings, flags, waitMs) => {
  const { healthcheck, ...others } = service(`healthcheck: {${settings}}`);
  // No case sets options, so the first four entries are the default CPUs and memory, and the
  // health flags follow.
  expect(serviceRunFlags({ ...others, healthcheck }).slice(4)).toEqual(flags);
  // With 5s, 3s and 10 retries, 11 attempts of 8s make 88s. Retries of 0 fall back to 3, so 10s
  // and 4 attempts of 60s make 250s.
  expect(serviceHealthWaitMs(healthcheck)).toBe(waitMs);
});

test("a service runs within its limits", () => {
  expect(serviceRunFlags(service(""))).toEqual(["--cpus", "1", "--memory", "2g"]);
  const options = `{cpus: "2", memory: 4g, shm_size: 1g, ulimits: [nofile=1024], cap_add: [cap_sys_nice, ipc_lock]}`;
  expect(serviceRunFlags(service(`options: ${options}`))).toEqual([
    ...["--cpus", "2", "--memory", "4g", "--shm-size", "1g", "--ulimit", "nofile=1024"],
    ...["--cap-add", "SYS_NICE", "--cap-add", "IPC_LOCK"],
  ]);
});

test("the ports of a service are those that it names, or else those that lead to it", () => {
  const connection = `connection_env: {
    URL: "postgres://u:12345@db:5432/app?x=:99", CACHE: "redis://cache:6379", DISPLAY: "127.0.0.1:0",
    CALLBACK: "http://localhost:3000/done"}`;
  // Only the part after the last colon counts: 5433 stays, "8080/tcp" is no number and 70000 is
  // out of range. One declared port is enough to leave the connection variables unread.
  expect(serviceReadyPorts(service(`ports: ["127.0.0.1:15432:5433", 8080/tcp, 70000], ${connection}`))).toEqual([5433]);
  // 12345 is followed by "@" and 0 has a single digit, so neither matches; 6379 goes by its host
  // and 3000 by its port.
  expect(serviceReadyPorts(service(connection), { hosts: ["cache"], ports: [3000, null] })).toEqual([5432, 99]);
});
