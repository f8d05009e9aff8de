import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { environment, hostUrlSchema } from "./environment.ts";

const threadId = "11111111-2222-3333-4444-555555555555";
const ok = expect.any(Object);

test.each([
  ["environment.status", { logLines: 500 }, ok],
  ["environment.status", { logLines: 0 }, refused],
  ["environment.status", { logLines: 501 }, refused],
  ["environment.start", {}, ok],
  ["environment.start", { app: "Web_1-a" }, ok],
  ["environment.start", { app: "web.1" }, refused],
  ["environment.start", { app: "w".repeat(65) }, refused],
  ["environment.activate", { app: "web" }, refused],
  ["environment.logs", { kind: "app", name: "web" }, ok],
  ["environment.logs", { kind: "app", name: "web", lines: 501 }, refused],
  ["environment.logs", { kind: "setup", name: ".repo-setup" }, ok],
  ["environment.logs", { kind: "setup", name: ".repo-setup@shop.api" }, ok],
  ["environment.logs", { kind: "setup", name: ".repo-setup@..." }, ok],
  ["environment.logs", { kind: "setup", name: ".repo-setup@.." }, refused],
  ["environment.logs", { kind: "setup", name: ".repo-setup@" }, refused],
  ["environment.logs", { kind: "setup", name: `.repo-setup@${"a".repeat(101)}` }, refused],
  ["environment.logs", { kind: "setup", name: ".repo-setup@a/b" }, refused],
  ["environment.logs", { kind: "setup", name: "web\n" }, refused],
] as const)("%s %j", (name, request, expected) => {
  expect(received(environment[name], { threadId, ...request })).toEqual(expected);
});

test.each([
  ["http://127.0.0.1:5173", true],
  ["http://localhost:5173", false],
  ["http://127.0.0.1:80", false],
  ["http://127.0.0.1:5173/", false],
  ["https://env-0a1b2c3d.shop.localhost:8443", true],
  ["https://api--env-0a1b2c3d.shop.localhost:8443/v1/", true],
  ["https://api.env-0a1b2c3d.shop.localhost:8443", true],
  ["https://-api.env-0a1b2c3d.shop.localhost:8443", false],
  ["https://env-0A1B2C3D.shop.localhost:8443", false],
  ["https://env-0a1b2c3d.shop.localhost:8443/?next=/", false],
  ["https://env-0a1b2c3d.shop.localhost:8443@example.com", false],
])("an app is reached at %s: %j", (url, fits) => {
  expect(hostUrlSchema.safeParse(url).success).toBe(fits);
});

const ready = {
  state: "ready",
  path: ".tarn/apps.yml",
  workspaceContainer: "running",
  portsPending: false,
  apps: [
    {
      name: "web",
      status: "exited",
      exitCode: 0,
      dir: null,
      port: 3000,
      hmrPort: null,
      hostUrl: null,
      containerUrl: "http://localhost:3000",
      proxyHost: "localhost:3000",
      startedAt: null,
      readyAt: null,
      note: null,
      phase: null,
    },
  ],
  idle: [],
  services: [
    {
      name: "db",
      image: "postgres:17.4",
      kind: null,
      status: "not-run",
      exitCode: null,
      port: null,
      host: null,
      startedAt: null,
      note: "This build does not run services.",
    },
  ],
  unsupported: ["services"],
};

test.each([
  ["what it always says", {}, true],
  ["the setup of a repository", { setupUnits: [unit(".repo-setup@api")] }, true],
  ["the setup of no repository", { setupUnits: [unit(".repo-setup@")] }, false],
  ["21 warnings", { warnings: Array(21).fill("") }, false],
  ["a secret's value", { secrets: [{ ...secret(), value: "s3cret" }] }, false],
  ["a secret's name", { secrets: [secret()] }, true],
  ["how it differs from the project", { envConfigDivergence: [{ repo: ".", status: "diverged" }] }, true],
])("the status of an environment may tell %s", (_case, more, fits) => {
  expect(environment["environment.status"].reply.safeParse({ ...ready, ...more }).success).toBe(fits);
});

function unit(name: string) {
  return { name, phase: "done", running: false, exitCode: 0 };
}

function secret() {
  return { app: null, name: "API_KEY", hint: null, projectValue: true, sandboxValue: false };
}
