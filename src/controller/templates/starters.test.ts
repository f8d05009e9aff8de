import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { parse } from "yaml";
import { startPostgres } from "#test/database-servers.ts";
import { freePort } from "#test/free-port.ts";
import { describeWith } from "#test/machine.ts";
import { runGit } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { run } from "../operations/run.ts";

type App = { port?: number; startup: string; health?: { endpoint: string }[] };
type AppsFile = { env?: Record<string, string>; setup: string[]; apps: Record<string, App> };

/** Makes the template's project, sets it up and starts its apps as a sandbox would; gives the main app's address. */
async function startProject(templateId: string, env: Record<string, string> = {}): Promise<string> {
  const controller = await temporaryController();
  const input = { templateId, parentPath: await temporaryFolder() };
  const { project } = (await run(controller, "createProjectFromTemplate", input, null)) as {
    project: { grant: { hostPath: string } };
  };
  const folder = project.grant.hostPath;
  expect(runGit(folder, "status", "--short")).toBe("");

  const file: AppsFile = parse(await readFile(join(folder, "tarn.apps.yml"), "utf8"));
  const [port, wsPort] = [await freePort(), await freePort()];
  const ports: Record<string, number> = { web: port, ws: wsPort };
  const shared = { ...file.env, ...env, BETTER_AUTH_URL: `http://127.0.0.1:${port}`, WS_PORT: String(wsPort) };
  for (const command of file.setup) {
    const { status, stderr } = await start(command, folder, shared).ended;
    expect(status, `${command}: ${stderr}`).toBe(0);
  }
  for (const [name, { startup }] of Object.entries(file.apps))
    start(startup, folder, { ...shared, VITE_ALLOWED_HOSTS: "shop.localhost", PORT: String(ports[name] ?? 0) });
  for (const [name, { health = [] }] of Object.entries(file.apps))
    for (const { endpoint } of health)
      await expect.poll(() => statusOf(`http://127.0.0.1:${ports[name]}${endpoint}`)).toBe(200);
  return `http://127.0.0.1:${port}`;
}

/** Null while nobody answers. */
async function statusOf(address: string): Promise<number | null> {
  return fetch(address).then(
    ({ status }) => status,
    () => null,
  );
}

/** Runs a command without the test's own environment, and ends it with all that it started. */
function start(command: string, cwd: string, env: Record<string, string>) {
  // What the machine needs to reach its package registry stays.
  const kept = Object.entries(process.env).filter(([name]) =>
    /^(HOME|npm_config_.*|.*_proxy|NODE_EXTRA_.*|SSL_.*)$/i.test(name),
  );
  const child = spawn("sh", ["-c", command], {
    cwd,
    env: { ...Object.fromEntries(kept), PATH: `${dirname(process.execPath)}:${process.env["PATH"]}`, ...env },
    stdio: ["ignore", "ignore", "pipe"],
    detached: true,
  });
  let stderr = "";
  child.stderr.on("data", (text) => {
    stderr += text;
  });
  const ended = once(child, "close").then(([status]) => ({ status, stderr }));
  onTestFinished(async () => {
    if (child.exitCode === null) process.kill(-child.pid!, "SIGKILL");
    await ended;
  });
  return { ended };
}

describeWith("the package registry", "a project of its own", () => {
  test("the marketing site shows its pages", async () => {
    const address = await startProject("marketing-site");
    const page = await (await fetch(`${address}/pricing/`)).text();
    expect(page).toContain('<a href="/pricing/" aria-current="page">Pricing</a>');
  });

  test("the todo app serves its page", async () => {
    const address = await startProject("todo-app");
    expect(await (await fetch(`${address}/src/app.tsx`)).text()).toContain("What needs doing?");
  });
});

describeWith("PostgreSQL", "with a database", () => {
  test("the larger starter lets its demo account in", async () => {
    const database = await startPostgres();
    onTestFinished(database.end);
    const address = await startProject("tanstack-starter", { DATABASE_URL: database.url });
    const signIn = await fetch(`${address}/api/auth/sign-in/email`, {
      method: "POST",
      headers: { "content-type": "application/json", origin: address },
      body: JSON.stringify({ email: "robin@example.com", password: "development" }),
    });
    expect(signIn.status).toBe(200);
    const cookie = signIn.headers
      .getSetCookie()
      .map((each) => each.split(";")[0])
      .join("; ");
    expect(await (await fetch(address, { headers: { cookie } })).text()).toContain("Welcome to your notes.");
  });
});
