/*
 * Table-driven tests pin down three judgements about a service: the status and note shown for it,
 * what its run tells of its data, and whether it comes back with its sandbox. Each row changes a
 * few fields of one baseline, a running service in a sandbox whose clock is fixed. The row's
 * Docker answer goes through readContainer and stateOf first, so the judgements see a state made
 * the same way as from a real answer.
 */
import { expect, test } from "vitest";
import type { RunService } from "../../../definition/plan/services-plan.ts";
import { readContainer, stateOf } from "./inspected-container.ts";
import type { SandboxFacts, ServiceMemory } from "./service-standing.ts";
import { endedWithSandbox, outcomeOf, serviceStatus } from "./service-standing.ts";

/**
 * The baseline sandbox listens on 5432 but not on 5433, so an unchanged service is still
 * "starting". Rows that expect "up" or "served" change the ports, the listening set or the health.
 */
const service: RunService = {
  name: "db",
  image: "postgres",
  env: {},
  runFlags: [],
  dataPaths: [],
  readyPorts: [5432, 5433],
  healthWaitMs: null,
  healthCommand: null,
  configHash: "",
};
/**
 * Seconds since the epoch as an ISO time: at(1_900) is 1970-01-01T00:31:40.000Z.
 */
const at = (seconds: number) => new Date(seconds * 1_000).toISOString();
/** The sandbox started 1,000 seconds after the beginning, and it is 2,000 now. */
const sandbox: SandboxFacts = { id: "sandbox", startedAt: at(1_000), stopped: new Set(), listening: new Set([5432]) };
/**
 * In milliseconds, unlike the argument of at(): 2_000_000 is the same moment as at(2_000).
 */
const memory: ServiceMemory = { failure: undefined, isPulling: false, now: 2_000_000 };

type Answer = { Running?: boolean; ExitCode?: number; StartedAt?: string; FinishedAt?: string; Health?: object };

/** What Docker answers of a container that joined the sandbox. */
function state(answer: Answer) {
  // Docker's zero time, which it reports for a container that has not finished yet.
  const never = "0001-01-01T00:00:00Z";
  // The answer is spread last, so a row's fields win over these defaults. NetworkMode has to name
  // the id of the sandbox above, or the service counts as not connected.
  const container = readContainer({
    Id: "db",
    State: { Running: true, ExitCode: 0, StartedAt: at(1_900), FinishedAt: never, ...answer },
    Config: { Labels: { "com.tarn.local.service-config": "" } },
    HostConfig: { NetworkMode: "container:sandbox", PortBindings: {} },
    Mounts: [],
  });
  return stateOf("db", container, false);
}

const noShell = { Status: "unhealthy", Log: [{ Output: 'exec: "/bin/sh": executable file not found in $PATH' }] };

// Age decides between "starting" and "unhealthy" when a port is missing: a start at 1,900 is 100
// seconds old and still allowed, one at 1,820 is 180 seconds old and too late. A healthWaitMs of
// 500,000 keeps a service "starting" at 400 seconds.
test.each<[string, Answer, Partial<RunService>, Partial<SandboxFacts>, string, string | null]>([
  ["listens on all its ports", {}, { readyPorts: [5432] }, {}, "up", null],
  ["has no ports", {}, { readyPorts: [] }, {}, "up", null],
  ["is young and lacks a port", {}, {}, {}, "starting", "Not listening on 5433 yet."],
  ["lacks a port for too long", { StartedAt: at(1_820) }, {}, {}, "unhealthy", "Not listening on 5433 yet."],
  ["is healthy without ports", { Health: { Status: "healthy" } }, {}, {}, "up", null],
  [
    "may take longer by its own check",
    { StartedAt: at(1_600), Health: { Status: "starting" } },
    { healthWaitMs: 500_000 },
    {},
    "starting",
    "Its apps.yml healthcheck has not passed yet.",
  ],
  [
    "has no shell for its check",
    { Health: noShell },
    { readyPorts: [5432] },
    {},
    "up",
    expect.stringMatching(/^Its image’s health check cannot run/),
  ],
  ["started before its sandbox", { StartedAt: at(999) }, {}, {}, "stopped", expect.stringMatching(/^Not connected/)],
  ["is another sandbox's", {}, {}, { id: "newer" }, "stopped", expect.stringMatching(/^Not connected/)],
  ["ended by itself", { Running: false, FinishedAt: at(1_950) }, {}, {}, "exited", null],
  ["ended with the last sandbox", { Running: false, FinishedAt: at(990) }, {}, {}, "stopped", null],
  [
    "failed",
    { Running: false, ExitCode: 3, FinishedAt: at(1_950) },
    {},
    {},
    "error",
    expect.stringContaining("its log says why"),
  ],
  ["was stopped by the person", { Running: false, ExitCode: 137 }, {}, { stopped: new Set(["db"]) }, "stopped", null],
  [
    "has other settings now",
    {},
    { readyPorts: [], configHash: "new" },
    {},
    "up",
    expect.stringMatching(/^apps\.yml changed/),
  ],
])("a service that %s", (_, answer, planned, facts, status, note) => {
  const known = { state: state(answer), sandbox: { ...sandbox, ...facts }, memory };
  expect(serviceStatus({ ...service, ...planned }, known)).toMatchObject({ status, note });
});

// Null means that the run proves nothing about the data. An exit code of 1 at 1,950 counts as a
// failure, but not at 990, before the sandbox started at 1,000.
test.each<[string, Answer, Partial<SandboxFacts>, string | null]>([
  ["serves", {}, { listening: new Set([5432, 5433]) }, "served"],
  ["still starts", {}, {}, null],
  ["failed", { Running: false, ExitCode: 1, FinishedAt: at(1_950) }, {}, "failed"],
  ["was killed", { Running: false, ExitCode: 137, FinishedAt: at(1_950) }, {}, null],
  ["took the end of its sandbox for an error", { Running: false, ExitCode: 1, FinishedAt: at(990) }, {}, null],
  ["was stopped", { Running: false, ExitCode: 1, FinishedAt: at(1_950) }, { stopped: new Set(["db"]) }, null],
])("what a service that %s tells of its data", (_, answer, facts, outcome) => {
  const known = { state: state(answer), sandbox: { ...sandbox, ...facts }, memory };
  expect(outcomeOf(serviceStatus(service, known), known.state, known.sandbox)).toBe(outcome);
});

// The sandbox's start at 1,000 is the dividing line: an end at 999 brings the service back, one at
// 1,001 does not. A stop by the person outweighs both.
test.each<[string, Answer, Partial<SandboxFacts>, boolean]>([
  ["runs", {}, {}, false],
  ["lost its network", { StartedAt: at(999) }, {}, true],
  ["ended before the sandbox started", { Running: false, FinishedAt: at(999) }, {}, true],
  ["ended since", { Running: false, FinishedAt: at(1_001) }, {}, false],
  ["was stopped by the person", { Running: false, FinishedAt: at(999) }, { stopped: new Set(["db"]) }, false],
])("whether a service that %s comes back with its sandbox", (_, answer, facts, comesBack) => {
  expect(endedWithSandbox(state(answer), { ...sandbox, ...facts })).toBe(comesBack);
});
