/*
 * Runs project images against a real Docker engine, from the build to the sweep. The first test
 * checks that a thread forks from the L2 image without repeating setup until a setup file changes.
 * The second counts the rebuilds that commits cause, and the third checks which images a sweep
 * removes. Each test has its own temporary controller and opens its runtime through one helper,
 * which also closes it.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Log } from "#lib/log.ts";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { BUILD_MS, PATIENCE_MS } from "#test/patience.ts";
import { addProject } from "#test/projects.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { Controller } from "../../facade/controller.ts";
import { ContainerRuntime } from "./container-runtime.ts";

/**
 * Each setup leaves a trace that tells whether it ran: a line appended to a file in
 * `node_modules`, and a table in the database. The single quotes keep the shell from expanding
 * `$$`, which Postgres reads as quotes around the text wool.
 */
const APPS = `
tools: [jq]
setup: ["mkdir -p node_modules/hats; echo once >>node_modules/hats/made"]
services:
  db: { image: "test/postgres:15", connection_env: { DB: "postgres://postgres@localhost:5432" } }
apps:
  web: { setup: ["psql $DB -c 'CREATE TABLE hats AS SELECT $$wool$$ AS kind'"], startup: ["sleep 600"] }
`;

/** What runs containers for this controller's projects, with images of their own. */
function openRuntime(controller: Controller, log: Log): ContainerRuntime {
  const runtime = new ContainerRuntime({
    controller,
    env: { ...process.env, TARN_LOCAL_PROJECT_IMAGES: "1" },
    engineBundle: () => ({ state: "ready", message: "" }),
    changed() {},
    terminalsClosed() {},
    log,
  });
  // Runs also after a failed expectation. The images close first, which stops new prebuilds before
  // the sandboxes go.
  onTestFinished(async () => {
    await runtime.projectImages.close(PATIENCE_MS);
    await runtime.sandboxes.close();
  });
  return runtime;
}

describeWith("a Docker engine", "a project's images", () => {
  test("let a new thread begin with everything set up, as long as nothing changed", { timeout: BUILD_MS }, async () => {
    const controller = await temporaryController();
    const { database, threads, workspaces } = controller;
    const { docker } = testDocker(database.runtimeInstallationId);
    const folder = await createRepository(join(await temporaryFolder(), "shop"), {
      "apps.yml": APPS,
      "package.json": "{}",
      "src/app.ts": "1",
      ".gitignore": ".env\nnode_modules",
    });
    // Git ignores this file, so no commit holds it; the build brings it into its copy with
    // `syncEnvFiles`.
    await writeFile(join(folder, ".env"), "KEY=1");
    const { id: projectId } = await addProject(database, folder);
    const log = vi.fn();
    const logged = () => log.mock.calls.map(([line]) => line).join("\n");
    const runtime = openRuntime(controller, log);
    const isBuilt = await runtime.projectImages.prebuild(projectId);
    // A failed build gives false instead of throwing, so the logged lines serve as the failure
    // message.
    expect(isBuilt, logged()).toBe(true);

    const start = async () => {
      const threadId = randomUUID();
      threads.start({ threadId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
      // No engine takes up the prompt here, so the run is ended by hand. One left preparing could
      // hold up an image build for as long as 120 seconds.
      database.sqlite.exec("UPDATE runs SET status = 'done'");
      // Leaves only the lines of this start, so that a later expectation can't match those of the
      // build or of an earlier thread.
      log.mockClear();
      await controller.prepareWorkspace(threadId);
      const { container, tier } = await runtime.ensureForRun(workspaces.forThread(threadId)!);
      expect(tier).toBe("L2");
      return { threadId, inside: (command: string) => docker("exec", container, "bash", "-lc", command) };
    };
    const { inside, threadId } = await start();
    expect(logged()).toContain("Sandbox setup skipped on the L2 fork");
    await runtime.sandboxes.start(threadId);
    expect(inside("psql -h localhost -U postgres -Atc 'SELECT kind FROM hats'")).toBe("wool");
    // The setup appends, so a second run in the fork would have left two lines instead of one.
    expect(inside("cat node_modules/hats/made")).toBe("once");

    // The edit stays uncommitted and still counts, since the copy's files are compared. The thread
    // gets an L2 fork as before, but its setup runs again.
    await writeFile(join(folder, "package.json"), '{"name": "shop"}');
    await start();
    expect(logged()).toContain("Sandbox setup runs on the L2 fork: the copy's setup files changed");
  });

  test("are made anew for other lock files, and not for each commit, where setup only installs", {
    timeout: BUILD_MS,
  }, async () => {
    const controller = await temporaryController();
    const { database, threads, workspaces } = controller;
    const folder = await createRepository(join(await temporaryFolder(), "shop"), {
      "apps.yml": "setup: [npm ci]",
      "package.json": "{}",
      "package-lock.json": '{"lockfileVersion": 3, "packages": {}}',
      "page.html": "1",
    });
    const { id: projectId } = await addProject(database, folder);
    const runtime = openRuntime(controller, () => {});
    const { projectImages, sandboxes } = runtime;
    expect(await projectImages.prebuild(projectId)).toBe(true);
    // Set after the first build, so that only calls made while following runs are counted.
    const prebuild = vi.spyOn(projectImages, "prebuild");
    const begin = async (path: string, text: string) => {
      await writeFile(join(folder, path), text);
      // Gives the project a new head each time. Were the setup one that builds from the code, the
      // head would be part of the followed state and each commit would ask for an image.
      runGit(folder, "commit", "-qam", "Next");
      const sandboxId = randomUUID();
      threads.start({ threadId: sandboxId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
      await controller.prepareWorkspace(sandboxId);
      const workspace = workspaces.forThread(sandboxId)!;
      const { container, endpoint } = await runtime.ensureForRun(workspace);
      for (const _ of ["first prompt", "second"])
        await sandboxes.toolsForRun({ sandboxId, workspace, container, endpoint });
      // Awaited here because the prebuild is called before this promise resolves, so the
      // expectations that come next can rely on the count.
      await projectImages.forEngine()!.follow!(sandboxId);
    };
    // The page is no setup file, so the image still counts as set up for this copy and following
    // ends before the prebuild.
    await begin("page.html", "2");
    expect(prebuild).not.toHaveBeenCalled();
    // Another lock file gives another setup digest, hence a new state. That state is remembered
    // before the build begins, so following it again for the same thread adds no second call.
    await begin("package-lock.json", '{"lockfileVersion": 3, "packages": {"": {}}}');
    expect(prebuild).toHaveBeenCalledOnce();
  });

  test("go when the person removes it, and those of others stay", async () => {
    const controller = await temporaryController();
    const { database, projects } = controller;
    const { docker, installationId } = testDocker(database.runtimeInstallationId);
    const { containers, projectImages } = openRuntime(controller, () => {});
    // A sweep leaves images alone until the containers have a last location, so it is asked for
    // before anything else.
    const location = await containers.location();
    const folder = await temporaryFolder();
    const ids: string[] = [];
    for (const name of ["kept", "removed"]) {
      await mkdir(join(folder, name));
      const { id } = await addProject(database, join(folder, name));
      // Prepares the images directly and without tools, so no apps file or builder is needed.
      expect(await projectImages.tiers.prepare(location, id, [])).toBe(true);
      ids.push(id);
    }
    // The sweep goes by the project's record, not by its folder, which stays on the disk.
    projects.remove(ids[1]!);
    await projectImages.sweep();
    const haveImages = await Promise.all(ids.map((id) => projectImages.tiers.hasTiers(location, id)));
    expect(haveImages).toEqual([true, false]);

    // Also one that was built for a service, but only when each project tells what it needs.
    const [built, label] = [
      `tarn-local/hats-${installationId}:1`,
      `LABEL com.tarn.local.installation=${installationId}`,
    ];
    // The container is never started; it only gives the commit something to make an image from.
    // The label marks that image as belonging to this installation.
    const container = docker("create", L0_BASE_IMAGE);
    docker("commit", "-c", label, container, built);
    docker("rm", container);
    const apps = join(folder, "kept/apps.yml");
    // Unreadable YAML leaves open which services the project needs, so the sweep keeps every
    // service image. A missing file would count as declaring none.
    await writeFile(apps, "apps: [");
    await projectImages.sweep();
    expect(docker("image", "ls", "-q", built)).not.toBe("");
    // Now the one project left can be read and declares no services, so nothing needs the `hats`
    // image and it goes.
    await writeFile(apps, "apps: {web: {port: 3000}}");
    await projectImages.sweep();
    expect(docker("image", "ls", "-q", built)).toBe("");
  });
});
