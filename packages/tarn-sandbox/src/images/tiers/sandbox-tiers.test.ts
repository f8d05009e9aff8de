/*
 * Builds real L1 images on a Docker engine and checks when SandboxTiers builds, shares, sweeps and
 * retries them. The set-up gives each test a project of its own and collects log lines and
 * progress reports, which tell a build that ran from a remembered failure. Calls within a test
 * build on each other: an image that one makes can be forked, held by a container or swept later.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { LABEL_INSTALLATION } from "../../adapters/docker/names.ts";
import { DockerLocator } from "../../adapters/docker/workspace/location.ts";
import { SandboxToolchain } from "../tools/sandbox-toolchain.ts";
import { SandboxTiers } from "./sandbox-tiers.ts";
import type { TierProgress } from "./tier-progress.ts";

async function withTiers() {
  const { docker, installationId, runner } = testDocker();
  const location = await new DockerLocator(runner).read();
  const folder = await temporaryFolder();
  const projectId = randomUUID();
  const log = vi.fn<(message: string) => void>();
  const progress: TierProgress[] = [];
  const removed = new Set<string>();
  // Another call gives fresh queues over the same installation and recency file. Closed tiers
  // can't go on, because their signal stays aborted.
  const open = () =>
    new SandboxTiers({
      docker: runner,
      installationId,
      recencyFile: join(folder, "data/sandbox-tiers.json"),
      projectExists: (id) => !removed.has(id),
      onProgress: (report) => void progress.push(report),
      log,
    });
  const tiers = open();
  return {
    docker,
    folder,
    location,
    log,
    open,
    progress,
    projectId,
    removed,
    tiers,
    fork: (...tools: string[]) => tiers.forkTier(location, projectId, tools),
    prepare: (...tools: string[]) => tiers.prepare(location, projectId, tools),
    images: () => docker("image", "ls", "-q", "--filter", `label=${LABEL_INSTALLATION}=${installationId}`).split("\n"),
    run(image: string) {
      const label = `${LABEL_INSTALLATION}=${installationId}`;
      const container = docker("run", "-d", "--init", "--label", label, image, "sleep", "infinity");
      return { container, endpoint: location.endpoint };
    },
    toolchain: new SandboxToolchain({ docker: runner, log }),
  };
}

describeWith("a Docker engine", "the images of a project", () => {
  test("bring its tools, and only two generations of them stay", async () => {
    const { fork, images, location, log, prepare, progress, projectId, removed, run, tiers, toolchain } =
      await withTiers();
    expect(await tiers.hasTiers(location, projectId)).toBe(false);
    const tools = ["jq", 'run:echo "it\'s $(jq --version)" >/root/ran'];
    // No run waits for the setup of a project.
    void tiers.enqueue("endless", () => new Promise<boolean>(() => {}));
    // It calls prepare itself, so three requests name one tag, and they use another queue than the
    // endless build above.
    const waiting = tiers.awaitL1(location, projectId, tools);
    expect(await Promise.all([prepare(...tools), prepare(...tools), waiting])).toEqual([true, true, true]);
    expect(log.mock.calls.filter(([line]) => line.startsWith("Building"))).toHaveLength(1);
    expect(progress.at(-1)).toMatchObject({ tier: "L1", state: "ready" });
    const steps = progress.flatMap(({ step }) => step ?? []);
    // The last step must carry the total as its number: FROM, the ignore file, the packages, one
    // command, the echo and the tools list make 6/6.
    expect(steps.at(-1)).toMatch(/^(\d+)\/\1$/);
    const first = await fork(...tools);
    expect(first.tier).toBe("L1");
    const inUse = run(first.image);
    expect(await toolchain.ensure(inUse, tools)).toEqual({ state: "current", tools });

    const commands = ["run:touch /only"];
    expect(await prepare(...commands)).toBe(true);
    const second = await fork(...commands);
    expect(await toolchain.ensure(run(second.image), commands)).toEqual({ state: "current", tools: commands });
    expect(await fork("fd")).toEqual({ tier: "base", image: tiers.baseImage });

    // A build that fails returns before the sweep, so it pushes no earlier image out.
    expect(await prepare("fd")).toBe(false);
    expect([await prepare("git"), await prepare()]).toEqual([true, true]);
    // Containers hold the first two, so that only a later clean-up gets them.
    expect(images()).toHaveLength(4);
    removed.add(projectId);
    // The project counts as gone now, so none of its images is to stay; only the two tags that
    // containers use are blocked.
    const { blocked } = await tiers.sweep(location);
    expect(blocked.sort()).toEqual([first.image, second.image].sort());
    expect(images()).toHaveLength(2);
  });

  test("that fail are not built again before they are to be, and one that is cut off can be built at once", async () => {
    const { log, location, open, prepare, progress, projectId, tiers } = await withTiers();
    expect(await prepare("broken")).toBe(false);
    expect(progress.at(-1)?.label).toMatch(/^The toolchain image build failed \(exit \d+\)$/);
    const told = log.mock.calls.length;
    tiers.retryFailed(randomUUID());
    expect(await prepare("broken")).toBe(false);
    // A build writes a log line before it starts Docker, so an unchanged count shows that the
    // remembered failure answered.
    expect(log).toHaveBeenCalledTimes(told);
    tiers.retryFailed(projectId);
    expect(await prepare("broken")).toBe(false);
    expect(log.mock.calls.length).toBeGreaterThan(told);

    // The missing file makes the step sleep, which leaves time to close the tiers. The project's
    // id makes the script unique, so that no cached layer skips the sleep.
    const command = `run:[ -e /nothing ] || sleep 5 # ${projectId}`;
    const cutOff = prepare(command);
    // Without packages the command is the third step, after FROM and the ignore file.
    await expect.poll(() => progress.at(-1)?.step).toMatch(/^3/);
    await tiers.close(PATIENCE_MS);
    // An abort reports no failure, so the last state stays "building", and closed tiers build
    // nothing more.
    expect([await cutOff, await prepare(), progress.at(-1)?.state]).toEqual([false, false, "building"]);
    expect(await open().prepare(location, projectId, [command])).toBe(true);
  });

  test("that failed are built again for a sandbox that is rebuilt", async () => {
    const { fork, location, prepare, projectId, tiers } = await withTiers();
    vi.spyOn(tiers, "build").mockResolvedValueOnce({ code: 1, stdout: "", stderr: "No network.", truncated: false });
    // Only the first call of build is faked. The second false comes from the remembered failure,
    // since no real build is started for it.
    expect([await prepare("jq"), await prepare("jq")]).toEqual([false, false]);

    const { deps, engine } = scriptedSandbox("tools: [jq]", { tiers: { images: tiers } });
    // The engine has to work for the same project and daemon, or the fork below would not find
    // what it builds.
    deps.sandboxes.projectOf = () => projectId;
    deps.containers.workspace.location = async () => location;
    engine.rebuildSandbox(THREAD);
    await expect.poll(() => engine.rebuildStatus(THREAD)).toMatchObject({ state: "completed", error: null });
    expect(await fork("jq")).toMatchObject({ tier: "L1" });
  });
});
