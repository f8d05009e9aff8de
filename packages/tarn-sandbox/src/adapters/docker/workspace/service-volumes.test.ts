/*
 * Checks `ServiceVolumes` against a real Docker engine: how the data of a service is created,
 * seeded from kept data, marked for a new start and removed. Each test calls `withVolumes`, whose
 * random workspace id keeps its volumes apart from those of other tests. Contents are written and
 * read through short-lived containers, so the assertions rest on what Docker really holds.
 * Controllers that die and programs that warn are imitated by wrapping the runner.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_INSTALLATION } from "../names.ts";
import type { DockerRunner } from "../runner.ts";
import { DockerLocator } from "./location.ts";
import { ServiceVolumes } from "./service-volumes.ts";

async function withVolumes() {
  const { docker, installationId, runner } = testDocker();
  const { endpoint } = await new DockerLocator(runner).read();
  const volumes = new ServiceVolumes({ docker: runner, installationId, helperImage: L0_BASE_IMAGE, log: () => {} });
  const workspaceId = randomUUID();
  const owner = { container: `tarn-${workspaceId}`, service: "Postgres", workspaceId };
  /** What a shell sees and does in the volume. */
  const inside = (volume: string, command: string) =>
    docker("run", "--rm", "-v", `${volume}:/data`, "-w", "/data", L0_BASE_IMAGE, "sh", "-c", command);
  // Volumes are handed out as mount arguments; from “type=volume,src=abc,” this takes “abc”,
  // ending at the comma.
  const nameOf = (mount: string) => /src=([^,]+)/.exec(mount)![1]!;
  return { docker, endpoint, inside, installationId, nameOf, owner, runner, volumes };
}

const data = { projectId: randomUUID(), key: "0123456789abcdef01", service: "postgres", path: "/data", image: "pg" };

describeWith("a Docker engine", "the data of a service", () => {
  test("is kept with an image, and a new thread starts from it", async () => {
    const { endpoint, inside, nameOf, owner, volumes } = await withVolumes();
    // Asked for together, two paths of one service must still get a volume each.
    const [build, other] = await Promise.all([
      volumes.ensure(endpoint, owner, { path: "/data" }),
      volumes.ensure(endpoint, owner, { path: "/more" }),
    ]);
    expect(nameOf(build)).toMatch(/-postgres-[0-9a-f]{8}$/);
    expect(nameOf(other)).not.toBe(nameOf(build));
    inside(nameOf(build), "echo wool >hats");
    const mount = { Type: "volume", Name: nameOf(build) };
    await volumes.keep(endpoint, mount, data, { buildId: randomUUID(), image: L0_BASE_IMAGE });
    // Kept data belongs to the image named in `data`: kept for “pg”, it is not offered to “pg:2”.
    expect(await volumes.kept(endpoint, { ...data, image: "pg:2" })).toBeNull();

    const next = { ...owner, container: "tarn-next" };
    // Another container name means a volume of its own, and the last argument names the volume to
    // copy from.
    const seeded = await volumes.ensure(endpoint, next, { path: "/data" }, () => volumes.kept(endpoint, data));
    expect(inside(nameOf(seeded), "cat hats")).toBe("wool");
    await volumes.filled(endpoint, next, ["/data"]);
    // Overwritten so that a second seeding would show: it would bring “wool” back in place of
    // “silk”.
    inside(nameOf(seeded), "echo silk >hats");
    expect(await volumes.ensure(endpoint, next, { path: "/data" })).toBe(seeded);
    expect(inside(nameOf(seeded), "cat hats")).toBe("silk");

    const [kept] = await volumes.allKept(endpoint);
    expect(kept).toMatchObject({ projectId: data.projectId, key: data.key });
    expect(await volumes.dropKept(endpoint, kept!.name)).toBe(true);
    expect(await volumes.kept(endpoint, data)).toBeNull();
  });

  test("is found though Docker's program warns of something", async () => {
    const { endpoint, installationId, owner, runner, volumes } = await withVolumes();
    // Only `stderr` is changed. `Object.assign` copies the runner's own properties onto the
    // function, which `DockerRunner` needs besides the call.
    const warns: DockerRunner = Object.assign(async (...given: Parameters<DockerRunner>) => {
      const result = await runner(...given);
      return { ...result, stderr: `WARNING: Error loading config file.\n${result.stderr}` };
    }, runner);
    const warned = new ServiceVolumes({ docker: warns, installationId, log: () => {} });
    const mount = await volumes.ensure(endpoint, owner, { path: "/data" });
    expect(await warned.ensure(endpoint, owner, { path: "/data" })).toBe(mount);
    await expect(warned.ensure(endpoint, owner, { path: "/more" })).resolves.toMatch(/^type=volume/);
  });

  test("is filled again when the controller died on the way", async () => {
    const { docker, endpoint, inside, installationId, nameOf, owner, runner, volumes } = await withVolumes();
    const source = `tarn-source-${owner.workspaceId}`;
    docker("volume", "create", "--label", `${LABEL_INSTALLATION}=${installationId}`, source);
    inside(source, "echo wool >hats");
    const seed = async () => source;
    const endless = `test/endless-copy-${owner.workspaceId}`;
    // In this image `cp` is a script that sleeps for 300 seconds, so the copy is sure to be under
    // way when the controller dies.
    const script = "echo 'exec sleep 300' >/usr/local/bin/cp; chmod +x /usr/local/bin/cp";
    docker("run", "--name", owner.container, L0_BASE_IMAGE, "sh", "-c", script);
    docker("commit", owner.container, endless);
    docker("rm", owner.container);
    onTestFinished(() => void docker("rmi", endless));

    let isDead = false;
    const mortal: DockerRunner = Object.assign(
      async (...call: Parameters<DockerRunner>) => {
        // Calls made before the switch go on in Docker; only later ones throw, as if the process
        // had ended between two steps.
        if (isDead) throw new Error("The controller died.");
        return runner(...call);
      },
      { drain: runner.drain, inFlight: 0 },
    );
    const dying = new ServiceVolumes({ docker: mortal, installationId, helperImage: endless, log: () => {} });
    const cutOff = dying.ensure(endpoint, owner, { path: "/data" }, seed);
    // The expectation is attached before the death, so that the rejection finds a handler whenever
    // it comes. It is awaited at the end.
    const death = expect(cutOff).rejects.toThrow("died");
    // Waits until a running container has the source mounted, which places the death inside the
    // copy.
    await expect.poll(() => docker("ps", "-q", "--filter", `volume=${source}`)).not.toBe("");
    isDead = true;
    // Same owner and path, but with a working `cp`: the half-made volume must not pass for a
    // filled one.
    const mount = await volumes.ensure(endpoint, owner, { path: "/data" }, seed);
    expect(inside(nameOf(mount), "cat hats")).toBe("wool");
    await death;
  });

  test("is made anew after a failed first start only, and never once its service served", async () => {
    const { docker, endpoint, nameOf, owner, volumes } = await withVolumes();
    const paths = ["/data", "/more"];
    const fill = async (path: string) => {
      const name = nameOf(await volumes.ensure(endpoint, owner, { path }));
      await volumes.filled(endpoint, owner, [path]);
      return name;
    };
    /** Whether the data of each path would be made anew now. */
    const madeAnew = (names: string[]) => {
      // Data to be made anew is recognised by a second volume, named like the first with
      // “-seeding” behind it.
      const all = docker("volume", "ls", "-q").split("\n");
      return names.map((name) => all.includes(`${name}-seeding`));
    };
    const after = (minutes: number) => new Date(Date.now() + minutes * 60_000).toISOString();
    const judge = (outcome: "served" | "failed" | null, finishedAt: string | null = after(1)) =>
      volumes.judge(endpoint, owner, { outcome, finishedAt });

    const old = await fill(paths[0]!);
    // This failure ended a minute before now, thus before the volume was filled, and says nothing
    // about its data.
    expect(await judge("failed", after(-1))).toBe(true);
    expect(await judge(null)).toBe(true);
    expect(madeAnew([old])).toEqual([false]);
    expect(await judge("failed")).toBe(false);
    // Without a new outcome the verdict stays as the failure left it, and so does the mark.
    expect(await judge(null)).toBe(false);
    expect(madeAnew([old])).toEqual([true]);
    // Somebody started it all the same, and it worked.
    expect(await judge("served", null)).toBe(true);
    const added = await fill(paths[1]!);
    // The first path has served by now, so a failure marks only the one added since.
    expect(await judge("failed")).toBe(false);
    expect(madeAnew([old, added])).toEqual([false, true]);
    // A failure that finished later, at four minutes instead of one, gives true and clears the
    // mark.
    expect(await judge("failed", after(4))).toBe(true);
    expect(madeAnew([old, added])).toEqual([false, false]);
    await volumes.filled(endpoint, owner, []);
  });

  test("goes with its workspace, unless somebody uses it", async () => {
    const { docker, endpoint, nameOf, owner, volumes } = await withVolumes();
    const name = nameOf(await volumes.ensure(endpoint, owner, { path: "/data" }));
    // A running container holds the volume, so removal must pass over it although no workspace
    // keeps it.
    const used = docker("run", "-d", "--rm", "-v", `${name}:/data`, L0_BASE_IMAGE, "sleep", "60");
    expect(await volumes.removeOrphans(endpoint, () => false)).not.toContain(name);
    docker("rm", "-f", used);
    expect(await volumes.removeOrphans(endpoint, () => true)).toEqual([]);
    expect(await volumes.removeOrphans(endpoint, () => false)).toContain(name);
  });

  test("is never somebody else's", async () => {
    const { docker, endpoint, nameOf, owner, volumes } = await withVolumes();
    const name = nameOf(await volumes.ensure(endpoint, owner, { path: "/data" }));
    docker("volume", "rm", name);
    // The same name, but without labels: to `ensure` this is somebody else's volume, which it must
    // refuse rather than use.
    docker("volume", "create", name);
    await expect(volumes.ensure(endpoint, owner, { path: "/data" })).rejects.toThrow("it was left alone.");
    docker("volume", "rm", name);
  });
});
