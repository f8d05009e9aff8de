/*
 * Follows one secret from the form into the app that asked for it, then searches everything around
 * it. The two apps answer with a digest of their key, so the test can tell who has the secret
 * without the secret being said. Meanwhile a wrapper records the calls to Docker, and a scripted
 * model server keeps its requests. The order matters: the project's image is built again after the
 * value is saved, and files are searched only once the application has exited.
 */
import { spawnSync } from "node:child_process";
import { hash, randomUUID } from "node:crypto";
import { chmod, readFile, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { LABEL_TIER, ownedBy } from "#sandbox/adapters/docker/names.ts";
import { startApplication } from "#test/application.ts";
import { isAside } from "#test/controller-with-agents.ts";
import { testDocker } from "#test/docker.ts";
import { program } from "#test/docker-engine.ts";
import { sendFirstPrompt } from "#test/first-prompt.ts";
import { foundInLayers } from "#test/image-layers.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { BUILD_MS } from "#test/patience.ts";
import { realAgents } from "#test/real-agents.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

/**
 * New for each run of the file, so a hit in the searches below cannot stem from an earlier run.
 */
const SECRET = `made-up-${randomUUID()}`;
const digest = (text: string) => hash("sha256", text);

/** Says which key it has without saying the key. */
const SHOP = `
const { createHash } = require("node:crypto");
const digest = createHash("sha256").update(process.env.PAY_KEY ?? "").digest("hex");
console.log("My key is " + digest);
require("node:http").createServer((_, answer) => answer.end(digest + "\\n")).listen(process.env.PORT);
`;
/**
 * The setup writes its whole environment to a file, so a secret handed to it would stay in the
 * image. Only `web` declares PAY_KEY; `jobs` runs the same program without it.
 */
const APPS = `
setup: ["mkdir -p node_modules/hats; env >node_modules/hats/env"]
apps:
  web: { dir_path: web, port: 3000, startup: node shop.js, secrets: { PAY_KEY: The bank's page for developers } }
  jobs: { dir_path: jobs, port: 3001, startup: node shop.js }
`;

describeWith(["Chromium", "Codex and Claude Code", "a Docker engine"], "a secret that an app needs", () => {
  test("goes from the person's form into that app, and is found nowhere else", { timeout: BUILD_MS }, async () => {
    const ask = { prompt: "The shop can't take money yet.", sandboxSecret: { app: "web", name: "PAY_KEY" } };
    // A running process keeps the environment it was started with, so an app sees a new value only
    // after a restart.
    const restart = (app: string) => ({ tool: "sandbox_control_app", input: { app, action: "restart" } });
    // Taken one by one, in this order. `jobs` is restarted as well, so that a key given to the
    // wrong app would show in what curl prints.
    const steps = [
      { tools: [{ tool: "AskUser", input: ask }] },
      { tools: [restart("web")] },
      { tools: [restart("jobs")] },
      { tools: [{ tool: "Bash", input: { command: "curl -s localhost:3000 localhost:3001 | tee keys.txt" } }] },
      { text: "The shop takes money." },
    ];
    // Side requests get an empty object and take no step, or the script would fall out of order.
    const server = await modelServer((request) => (isAside(request) ? { text: "{}" } : steps.shift()));
    const agents = await realAgents(server.url);
    const folder = await temporaryFolder();
    // Some projects have an `.env` that is public.
    const rules = ".env.*\n!.env\nnode_modules/\n";
    // By these rules `.env.local` is ignored but `.env` is not. The project's own rules thus do
    // not keep the secret's file out of a commit.
    await createRepository(folder, {
      "apps.yml": APPS,
      ".gitignore": rules,
      "web/shop.js": SHOP,
      "jobs/shop.js": SHOP,
    });
    const calls = join(await temporaryFolder(), "docker-calls");
    const application = await startApplication({
      env: {
        HOME: agents.home,
        TARN_CODEX_BIN: "/none",
        TARN_CLAUDE_CODE_BIN: agents.claude,
        TARN_OLLAMA_BASE_URL: "http://[::1]:9/v1",
        TARN_DOCKER_BIN: await recordedDocker(calls),
        TARN_LOCAL_PROJECT_IMAGES: "1",
        TARN_LOCAL_TEST_KEYCHAIN: "1",
      },
    });
    const { dataDir } = application;
    const page = await sendFirstPrompt(application, folder, "Take money");
    // The id is read from the application's own database, so this comes after its start. It
    // narrows every Docker query to what this installation owns.
    const { docker, installationId } = testDocker(installationOf(dataDir));

    await page.getByRole("heading", { name: "web needs PAY_KEY" }).waitFor();
    const form = page.getByRole("form", { name: "Secret" });
    await form.getByLabel("Value of PAY_KEY").fill(SECRET);
    await form.getByRole("button", { name: "Save" }).click();
    await page.getByText("PAY_KEY saved for every new thread in this project").waitFor();
    await page.getByTestId("thread-content").getByText("The shop takes money.").waitFor();
    expect(await page.getByText("PAY_KEY saved to the web sandbox environment.", { exact: true }).count()).toBe(1);
    // The last prompt holds what curl printed. The first digest is the answer of `web` with its
    // key, the second that of `jobs`, which has none.
    const results = JSON.stringify(server.prompts.at(-1)!.body);
    expect([SECRET, ""].map((key) => results.includes(digest(key)))).toEqual([true, true]);

    const committed = () => runGit(folder, "log", "--branches", "--format=", "--name-only").split("\n");
    // Waits for the commit of the run's work first. Before it, the check for `.env` below would
    // pass on an empty list.
    await expect.poll(committed).toContain("keys.txt");
    expect(committed().filter((path) => path.includes(".env"))).toEqual([]);

    // The same beside the apps, where no run asks.
    await page.getByRole("button", { name: "Environment", exact: true }).click();
    await page.getByText("saved for the project").waitFor();
    await page.getByRole("button", { name: "Enter a value of web / PAY_KEY" }).click();
    await form.getByLabel("Value of PAY_KEY").fill(SECRET);
    await form.getByRole("button", { name: "Save" }).click();
    await page.getByText("Apps get it when they start again.").waitFor();

    // The project's own image, baked anew now that the keychain has the value.
    const images = () => docker("image", "ls", "-q", ...ownedBy(installationId), "--filter", `label=${LABEL_TIER}`);
    // Changing the setup command calls for a new image. It still writes out the environment, now
    // at a time when the value is already saved.
    const before = images();
    await writeFile(join(folder, "apps.yml"), APPS.replace("env >", "env | sort >"));
    runGit(folder, "commit", "-qam", "Sort");
    await expect.poll(images).not.toBe(before);
    // `-a` lists stopped containers too. They are inspected while the application still runs.
    const containers = docker("ps", "-aq", ...ownedBy(installationId)).split("\n");
    const inspected = docker("inspect", ...containers);
    // A secret passed as an argument would stand in a process's command line, which Linux shows
    // under /proc.
    const processes = spawnSync("sh", ["-c", "cat /proc/[0-9]*/cmdline"], { encoding: "utf8" }).stdout;
    // Waiting for the exit means that the log and files are searched with all that was written on
    // the way out.
    await application.desktop({ do: "quit" });
    await application.exited;

    // Shows that there is something to search: on empty texts the checks below would pass without
    // proving anything.
    expect(inspected).toContain(installationId);
    expect(await readFile(calls, "utf8")).toContain("exec");
    const told = { inspected, processes, log: application.log(), asked: JSON.stringify(server.requests) };
    // Compares a boolean and names the place, so that a failure does not print the secret.
    for (const [where, text] of Object.entries(told)) expect(text.includes(SECRET), where).toBe(false);
    // An image with several tags is listed once for each, so the set keeps it from being searched
    // twice.
    for (const image of new Set(images().split("\n"))) expect(foundInLayers(image, SECRET), image).toEqual([]);
    // `-a` also searches binary files such as databases, `-F` takes the secret literally, and `-l`
    // gives only file names.
    const holders = [dirname(dataDir), dirname(agents.home), folder, dirname(calls)].flatMap((root) =>
      spawnSync("grep", ["-rlaF", SECRET, root], { encoding: "utf8" })
        .stdout.split("\n")
        .filter(Boolean)
        .map((path) => relative(root, path)),
    );
    // Exactly one file may hold it. The slash before `web` asks for a folder above it, so a
    // `web/.env` directly in the person's folder would not match.
    expect(holders).toEqual([expect.stringMatching(/\/web\/\.env$/)]);
  });
});

/** Docker's program, which also writes down what it is called with. */
async function recordedDocker(calls: string): Promise<string> {
  const path = join(dirname(calls), "docker");
  // `$*` writes the arguments as one line, while `"$@"` hands them on unchanged. `exec` puts
  // Docker in the shell's place, so input, output and exit code are Docker's own.
  await writeFile(path, `#!/bin/sh\nprintf '%s\\n' "$*" >>'${calls}'\nexec '${program}' "$@"\n`);
  await chmod(path, 0o755);
  return path;
}

function installationOf(dataDir: string): string {
  // Opened read-only because the application is using the database, and closed by `using` when the
  // function returns.
  using database = new DatabaseSync(join(dataDir, "controller/local.sqlite"), { readOnly: true });
  return database.prepare("SELECT installation_id FROM installation").get()!["installation_id"] as string;
}
