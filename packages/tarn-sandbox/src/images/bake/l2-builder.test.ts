/*
 * Bakes small projects on a real Docker engine and looks at what images, forks, caches and cleanup
 * hold afterwards. `withProject` wires a builder to a map of files that plays the project: its
 * state, its config and its copies are all read from that map, so a test edits the project by
 * changing an entry. Docker calls of the builder pass through a runner that can be switched off,
 * which plays a controller that dies. What a test counts in Docker is found by the installation's
 * label.
 */
import { hash, randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { testDocker } from "#test/docker.ts";
import { docker } from "#test/docker-engine.ts";
import { foundInLayers } from "#test/image-layers.ts";
import { describeWith } from "#test/machine.ts";
import { BUILD_MS } from "#test/patience.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { AppRunner } from "../../adapters/docker/apps/app-runner.ts";
import { LABEL_INSTALLATION, LABEL_WORKSPACE } from "../../adapters/docker/names.ts";
import type { DockerRunner } from "../../adapters/docker/runner.ts";
import { SandboxServices } from "../../adapters/docker/services/sandbox-services.ts";
import { ServiceContainers } from "../../adapters/docker/services/service-containers.ts";
import { DockerLocator } from "../../adapters/docker/workspace/location.ts";
import { environmentPlan } from "../../definition/plan/environment-plan.ts";
import { l2Config } from "../../definition/plan/l2-config.ts";
import { parseAppsYamlDocument, readWorkspaceAppsYaml } from "../../definition/workspace-apps-yaml.ts";
import { SandboxTiers } from "../tiers/sandbox-tiers.ts";
import { setupFilesDigest } from "../tiers/setup-files.ts";
import type { TierProgress } from "../tiers/tier-progress.ts";
import { l2ClearSetup, l2Hydrator, l2KeepSetup } from "./fork-steps.ts";
import { L2Builder } from "./l2-builder.ts";
import { L2OutputsCacheStore } from "./outputs-cache.ts";

type Files = Record<string, string>;

/** A project with these files, and all that bakes an image of it. */
async function withProject(files: Files, env: Files = {}, setupOrder?: "parallel") {
  const { installationId, runner: live } = testDocker();
  let isDead = false;
  // The flag is read on every call, so a build that is under way fails at its next command.
  // Commands that Docker already has go on.
  const mortal = async (...call: Parameters<DockerRunner>) => {
    if (isDead) throw new Error("The controller died.");
    return live(...call);
  };
  // A runner is a function with members, so the wrapper needs them too.
  const runner: DockerRunner = Object.assign(mortal, { drain: live.drain, inFlight: 0 });
  const folder = await temporaryFolder();
  const location = await new DockerLocator(runner).read();
  const log = vi.fn<(line: string) => void>();
  const progress: TierProgress[] = [];
  // Read whenever the tiers ask whether a project exists, so a test can remove its project after
  // the image is made.
  const removed = new Set<string>();
  // Takes the runner as an argument so that `die` can open a second set on the same folder with a
  // runner that still works.
  const openTiers = (docker: DockerRunner) =>
    new SandboxTiers({
      docker,
      installationId,
      recencyFile: join(folder, "sandbox-tiers.json"),
      projectExists: (id) => !removed.has(id),
      onProgress: (report) => void progress.push(report),
      log,
    });
  const tiers = openTiers(runner);
  const containers = new ServiceContainers({
    docker: runner,
    installationId,
    volumes: tiers.serviceData,
    seed: (target, data) => tiers.goldenFor(target, data),
    log,
  });
  const services = new SandboxServices({
    containers,
    now: Date.now,
    sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
    log,
  });
  const apps = new AppRunner({ docker: runner, log });
  const outputs = new L2OutputsCacheStore(join(folder, "prebuilt-l2"));
  const scratchDir = join(folder, "tier-builds");

  // Makes missing parent folders and overwrites files that are there.
  const write = async (root: string, written: Files) => {
    for (const [path, text] of Object.entries(written)) {
      await mkdir(dirname(join(root, path)), { recursive: true });
      await writeFile(join(root, path), text);
    }
  };
  // Changes with any path or text in `files`. The env files are not part of it, and neither does a
  // change to them make a new state.
  const stateOf = () => hash("sha256", JSON.stringify(files));
  const readConfig = async () => {
    // `api/apps.yml` gives `api`, while a plain `apps.yml` does not match. With no match at all
    // the root's file is read, through null.
    const dirs = Object.keys(files).flatMap((path) => /^(.+)\/apps\.yml$/.exec(path)?.[1] ?? []);
    const read = await readWorkspaceAppsYaml(dirs.length > 0 ? dirs : null, (dir) => {
      const path = dir === null ? "apps.yml" : `${dir}/apps.yml`;
      return parseAppsYamlDocument(path, files[path]!);
    });
    return { ...read, ...(setupOrder && { setupOrder }) };
  };
  // The apps, services and outputs are shared between builders, so those of a second one still use
  // the runner that can die.
  const openBuilder = (docker: DockerRunner, tiers: SandboxTiers) =>
    new L2Builder({
      docker,
      tiers,
      apps,
      services,
      outputs,
      scratchDir,
      location: async () => location,
      readConfig,
      source: async () => stateOf(),
      async copyProject(_projectId, target) {
        // Env files are written with the rest but reported only under `env`. Their fixed
        // fingerprint is what a test later finds on the fork.
        await write(target, { ...files, ...env });
        const hashes = new Map(Object.entries(files).map(([path, text]) => [path, hash("sha256", text)]));
        return {
          source: stateOf(),
          files: Object.keys(files),
          hashes,
          env: { files: Object.keys(env), fingerprint: "env" },
        };
      },
      log,
      settleMs: 0,
    });
  const builder = openBuilder(runner, tiers);

  const projectId = randomUUID();
  return {
    apps,
    builder,
    files,
    folder,
    location,
    log,
    outputs,
    progress,
    projectId,
    runner,
    scratchDir,
    removed,
    services,
    tiers,
    owned: ["--filter", `label=${LABEL_INSTALLATION}=${installationId}`],
    /** From here on nothing of what runs reaches Docker, and another controller takes over. */
    async die() {
      // The first build is still running when the second builder cleans up, as after a crash that
      // another process recovers from.
      isDead = true;
      await openBuilder(live, openTiers(live)).cleanupScratch();
    },
    // Also passed as the message of assertions, so a failed build shows its log.
    logged: () => log.mock.calls.map(([line]) => line).join("\n"),
    async fork() {
      // Reads the config anew, so the answer follows the files as they are now. The plan must
      // yield an L2 config; a project with nothing but tools asks `forkTier` itself.
      const read = await readConfig();
      if (!read.ok) throw new Error(read.message);
      const plan = environmentPlan(read.repos);
      const config = l2Config(plan)!;
      return tiers.forkTier(location, projectId, plan.tools, { source: stateOf(), config });
    },
    /** A new thread's copy in a container from that image. */
    async startFrom(image: string) {
      // The copy holds just the project's and the env files, with no setup output, so what appears
      // in it later came from the image. The labels make the container count as the installation's
      // own.
      const workspaceId = randomUUID();
      const copy = join(folder, workspaceId);
      await write(copy, { ...files, ...env });
      const labels = [`${LABEL_INSTALLATION}=${installationId}`, `${LABEL_WORKSPACE}=${workspaceId}`];
      const options = ["--init", ...labels.flatMap((label) => ["--label", label]), "-v", `${copy}:/workspace`];
      const container = `tarn-test-${workspaceId}`;
      docker("run", "-d", "--name", container, ...options, image, "sleep", "infinity");
      return { copy, target: { container, endpoint: location.endpoint, workspaceId } };
    },
  };
}

describeWith("a Docker engine", "a project's own image", () => {
  test("has everything set up, with the data of its database and without a secret", { timeout: BUILD_MS }, async () => {
    // `open` reaches the image through a setup's output, `secret` only through `.env` and its
    // copies. The web app's setup also leaves a loop that keeps renaming files in `dist`, which
    // has to end before the outputs can be read.
    const [open, secret] = [`open-${randomUUID()}`, `secret-${randomUUID()}`];
    const project = await withProject(
      {
        "package.json": "{}",
        "src/app.js": "hello",
        "apps.yml": `
          tools: [jq]
          env: {GREETING: "it's ${open}"}
          setup:
            - mkdir -p node_modules/a/.git dist
            - cat .env >node_modules/a/.git/config; cp .env node_modules/a/.env
            - echo "$GREETING" >dist/greeting; ln -s greeting dist/link
          services:
            db:
              image: test/postgres:15
              connection_env: {DB: "postgres://postgres@localhost:5432"}
          apps:
            web:
              setup: (while sleep 0.1; do date >dist/date; mv dist/date dist/last; done) >/dev/null 2>&1 & psql "$DB" -c "CREATE TABLE hats AS SELECT 'wool' AS kind"
              startup: cd dist && python3 -m http.server 3000
              port: 3000`,
      },
      { ".env": secret },
    );
    const { apps, builder, folder, log, logged, outputs, owned, projectId, progress, runner } = project;
    const { scratchDir, tiers } = project;
    expect(await builder.prebuild(projectId), logged()).toBe(true);
    expect(progress.at(-1)).toMatchObject({ tier: "L2", state: "ready" });
    // The build container, its service and the scratch folder are gone once the image is there.
    expect([docker("ps", "-aq", ...owned), await readdir(scratchDir)]).toEqual(["", []]);

    const choice = await project.fork();
    expect(choice).toMatchObject({ tier: "L2", envFingerprint: "env", hostOutputs: expect.any(String) });
    // The fork asks with the same state that was baked.
    expect(choice).not.toHaveProperty("stale");

    const { copy, target } = await project.startFrom(choice.image);
    // The digest is on the image although the setup wrote a Git config and an `.env`, because both
    // lie under `node_modules`, where such changes do not count.
    expect(choice.setupDigest).toBe(await setupFilesDigest(copy, Object.keys(project.files)));
    // The thread has its own `dist/greeting` before hydration. Reading `own` through the link
    // shows two things: the link came from the image, and the file that was there stayed.
    await mkdir(join(copy, "dist"));
    await writeFile(join(copy, "dist/greeting"), "own");
    await l2Hydrator(runner)(target);
    expect(await readFile(join(copy, "dist/link"), "utf8")).toBe("own");
    // The folder is carried, but neither the `.git` nor the `.env` in it.
    expect(await readdir(join(copy, "node_modules/a"))).toEqual([]);
    // Read back through the app runner, so this checks the marks as the sandbox itself sees them,
    // first kept and then cleared.
    const setUp = async () => [...(await apps.inspect(target, [])).repoSetupsDone];
    await l2KeepSetup(runner)(target);
    expect(await setUp()).toEqual(["."]);
    await l2ClearSetup(runner)(target);
    expect(await setUp()).toEqual([]);
    // An empty folder without a container: the host's cache alone has to bring back both the link
    // and the file it points to. The apostrophe shows that the value survived quoting.
    const cached = join(folder, "cached");
    await mkdir(cached);
    expect(await outputs.hydrate(choice.hostOutputs!, cached)).toBe(true);
    expect(await readFile(join(cached, "dist/link"), "utf8")).toBe(`it's ${open}\n`);
    // Postgres writes `PG_VERSION` at the top of its data folder, so finding it means the volume
    // holds an initialised database.
    const [kept] = await tiers.serviceData.allKept(target.endpoint);
    expect(docker("run", "--rm", "-v", `${kept!.name}:/data`, tiers.baseImage, "ls", "/data")).toContain("PG_VERSION");

    // The pattern matches both values. Finding `open` proves that the search reaches the layers,
    // which gives weight to `secret` not being found.
    expect(foundInLayers(choice.image, `(open|secret)-[0-9a-f-]{36}`)).toEqual([open]);

    // The same state is baked already, so the second call succeeds without a line in the log.
    log.mockClear();
    expect(await builder.prebuild(projectId)).toBe(true);
    expect(logged()).toBe("");
    await tiers.close();
  });

  test("keeps the setups of repositories that need no service, and runs the others with them", {
    timeout: BUILD_MS,
  }, async () => {
    // A JSON string is valid in YAML, so commands need no further quoting. `setup("x")` gives
    // `{setup: ["x"]}`, and services are added within the braces.
    const setup = (command: string, services = "") => `{setup: [${JSON.stringify(command)}]${services}}`;
    // The setup of `api` needs Postgres and cannot finish in the deps stage, which has no
    // services. `lib` needs none, but it comes after `api` and so has to run again.
    const project = await withProject(
      {
        "api/apps.yml": setup(
          "pg_isready -h localhost && echo api >made",
          ", services: {db: {image: 'test/postgres:15', connection_env: {DB: 'localhost:5432'}}}",
        ),
        "api/app.rb": "1",
        "lib/apps.yml": setup("echo lib >made; touch /root/lib"),
        "lib/lib.rb": "1",
      },
      {},
      "parallel",
    );
    const { builder, logged, projectId } = project;
    expect(await builder.prebuild(projectId), logged()).toBe(true);
    expect(logged()).toContain("deps stage deferred the repo setup of api");
    expect(logged()).toContain("The repo setup of lib runs again in the service tail too");
    const { image, setupDigest } = await project.fork();
    // Running a setup twice does not cost the image its digest; only a change that images do not
    // carry would.
    expect(setupDigest).toMatch(/^[0-9a-f]{64}$/);
    // `ls` names the plain file first and then lists the folder, and `-A` is needed because the
    // marks start with a dot.
    const made = "cat /opt/tarn/l2/workspace/*/made; ls -A /root/lib /opt/tarn/l2/setup-ok";
    expect(docker("run", "--rm", image, "sh", "-c", made).split(/\s+/)).toEqual([
      "api",
      "lib",
      "/root/lib",
      "/opt/tarn/l2/setup-ok:",
      ".repo@api",
      ".repo@lib",
    ]);
  });

  test("goes with its project, once no thread's container needs it", { timeout: BUILD_MS }, async () => {
    const project = await withProject({
      "apps.yml": `
        setup: [mkdir made]
        services: {db: {image: "test/postgres:15", connection_env: {DB: "localhost:5432"}}}`,
    });
    const { builder, folder, location, logged, owned, projectId, removed, tiers } = project;
    expect(await builder.prebuild(projectId), logged()).toBe(true);
    const { hostOutputs, image } = await project.fork();
    const { target } = await project.startFrom(image);
    // Covers the three places where an L2 leaves something: images, service volumes and the host's
    // outputs. An exact image name also shows that no deps image stayed.
    const left = async () => ({
      images: docker("image", "ls", "--format", "{{.Repository}}:{{.Tag}}", ...owned),
      data: (await tiers.serviceData.allKept(location.endpoint)).length,
      outputs: await readdir(join(folder, "prebuilt-l2")),
    });
    // The project is gone, but a container made from its image is not, so the first sweep has to
    // spare everything.
    removed.add(projectId);
    await builder.sweep(location);
    // The thread's database may start for the first time yet.
    expect(await left()).toEqual({ images: image, data: 1, outputs: [hostOutputs] });

    // With the last container gone, the next sweep takes the image, the data and the outputs
    // together.
    docker("rm", "-f", target.container);
    await builder.sweep(location);
    expect(await left()).toEqual({ images: "", data: 0, outputs: [] });
  });

  test("follows an apps file that changes while it is made", { timeout: BUILD_MS }, async () => {
    const project = await withProject({ "apps.yml": "tools: [jq]" });
    const { builder, files, location, logged, progress, projectId, tiers } = project;
    // Not awaited, because the file has to change while this build is under way.
    const first = builder.prebuild(projectId);
    // A first report means that the build has begun. Changing the file sooner could let it start
    // from the new state.
    await expect.poll(() => progress).not.toEqual([]);
    files["apps.yml"] = "tools: [git]";
    // Two requests for the new state while the first still runs; all three have to end well.
    const others = [builder.prebuild(projectId), builder.prebuild(projectId)];
    expect(await Promise.all([first, ...others]), logged()).toEqual([true, true, true]);
    // Asked for with `git`, the tool of the later file. A project that only names tools gets an L1
    // and has no L2 to fork from.
    expect(await tiers.forkTier(location, projectId, ["git"])).toMatchObject({ tier: "L1" });
  });

  test("is not made from a setup that fails, and the person reads why", { timeout: BUILD_MS }, async () => {
    const { builder, projectId, progress, owned } = await withProject({
      "apps.yml": "{setup: ['echo no such hat >&2; exit 3'], apps: {web: {startup: 'sleep 60'}}}",
    });
    // A failing setup gives false instead of throwing. The label has to carry both the exit code
    // and the words from stderr.
    expect(await builder.prebuild(projectId)).toBe(false);
    expect(progress.at(-1)).toMatchObject({
      state: "failed",
      label: expect.stringMatching(/setup failed \(exit 3\): .*no such hat/),
    });
    expect(docker("ps", "-aq", ...owned)).toBe("");
  });

  test("leaves nothing behind when its build is cut off, by a quit or by a crash", { timeout: BUILD_MS }, async () => {
    // Deps images are looked for by their tier label, since only a build in progress should have
    // one.
    const remains = ({ owned }: Awaited<ReturnType<typeof withProject>>) => [
      docker("ps", "-aq", ...owned),
      docker("volume", "ls", "-q", ...owned),
      docker("image", "ls", "-q", ...owned, "--filter", "label=com.tarn.local.tier=L2-deps"),
    ];
    // The long sleep holds the build at a known point. The containers are checked there, so that
    // finding none later means something.
    const cutOff = async (services: string) => {
      const project = await withProject({ "apps.yml": `{${services} apps: {web: {setup: 'sleep 600'}}}` });
      const build = project.builder.prebuild(project.projectId);
      await expect.poll(() => project.progress.at(-1)?.label, { timeout: BUILD_MS }).toBe("Setting up web");
      expect(remains(project)[0]).not.toBe("");
      // The promise is returned inside an object, because an async function that returned it bare
      // would wait for the build to end.
      return { build, project };
    };
    const { build, project } = await cutOff("");
    // Plays the quit. The build gives false but its last report stays `building`, so being cut off
    // is not shown to the person as a failed setup.
    await project.tiers.close(BUILD_MS);
    expect([await build, project.progress.at(-1)?.state, remains(project)]).toEqual([false, "building", ["", "", ""]]);
    expect(await readdir(project.scratchDir)).toEqual([]);

    // Redis is added so that the crash also leaves a service's container behind.
    const { build: lost, project: crashed } = await cutOff("services: {db: {image: 'test/redis:7'}},");
    await crashed.die();
    expect(crashed.logged()).toContain("Removed what an interrupted L2 build left behind.");
    // The remains are read before the lost build is awaited, so what is gone was removed by the
    // other controller and did not need the first to finish.
    expect([remains(crashed), await lost]).toEqual([["", "", ""], false]);
  });
});
