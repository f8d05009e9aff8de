/*
 * Runs the services of a sandbox on a real Docker engine and checks both what they report and what
 * Docker itself shows. Each test gets its own sandbox from `serviceSandbox`, makes a plan from a
 * line of YAML with `planOf`, and hands that plan to every call, since the services are told anew
 * each time what is declared. Values written through `redis-cli` or into volumes show whether data
 * outlived a container. Within a test the steps build on each other, so their order matters.
 */
import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { serviceSandbox } from "#test/service-sandbox.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { parseAppsYaml } from "../../../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../../../definition/plan/environment-plan.ts";
import { l2KeepSetup } from "../../../images/bake/fork-steps.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_SERVICE, serviceVolumeName } from "../names.ts";

const DB = `db: {image: "test/postgres:15", environment: {POSTGRES_USER: ada, POSTGRES_PASSWORD: wool}, ports: ["5432"]}`;
const CACHE = `cache: {image: "test/redis:7", ports: ["6379"]}`;

/**
 * Each string has to be a whole `name: {...}` entry, because they are joined into one YAML
 * mapping: `planOf(DB, CACHE)` parses `services: {db: {...}, cache: {...}}`.
 */
function planOf(...services: string[]) {
  return environmentPlan([{ dir: null, config: parseAppsYaml(`services: {${services.join(", ")}}`) }]).services;
}

describeWith("a Docker engine", "the services of a sandbox", () => {
  test("are reached by their names, and come back with the sandbox unless the person stopped them", async () => {
    const { begin, docker, log, services, target } = await serviceSandbox();
    const plan = planOf(DB, CACHE);
    const standing = async () => (await services.status(target, plan)).map(({ status }) => status);
    // The command runs in the sandbox's own container and asks for the host `cache`, so an answer
    // also proves that the name resolves there.
    const redis = (...command: string[]) => docker("exec", target.container, "redis-cli", "-h", "cache", ...command);
    expect(await standing()).toEqual(["stopped", "stopped"]);
    expect(await services.ensure(target, plan, "with-sandbox")).toEqual(["db", "cache"]);
    expect(await services.status(target, plan, { logLines: 2 })).toMatchObject([
      { status: "up", port: 5432, host: "localhost:5432", note: null, log: [expect.any(String), expect.any(String)] },
      { status: "up" },
    ]);
    // `ensure` names only what it started itself, so a second call right after the first gives an
    // empty list.
    expect(await services.ensure(target, plan, "all")).toEqual([]);
    expect(redis("set", "hat", "wool")).toBe("OK");

    // This is the stop by the person. It has to come before the restart, for only the mark it
    // leaves tells `db` from `cache` afterwards, when both are down.
    await services.stop(target, plan, ["db"]);
    docker("restart", "-t", "0", target.container);
    expect(await standing()).toEqual(["stopped", "stopped"]);
    expect(await services.ensure(target, plan, "with-sandbox")).toEqual(["cache"]);
    expect(redis("get", "hat")).toBe("wool");
    expect(await standing()).toEqual(["stopped", "up"]);
    // `all` also starts what was stopped by hand, which `with-sandbox` passed over above.
    expect(await services.ensure(target, plan, "all")).toEqual(["db"]);

    docker("rm", "-f", target.container);
    begin();
    // The plan has lost `db`, so this call has to remove its container as well as start the cache
    // for the new sandbox.
    expect(await services.ensure(target, planOf(CACHE), "with-sandbox")).toEqual(["cache"]);
    expect(redis("get", "hat")).toBe("wool");
    // With `-a` Docker lists stopped containers too, so an empty answer means that it was removed
    // and not merely stopped.
    expect(docker("ps", "-aq", "--filter", `name=${target.container}-db`)).toBe("");
    expect(log).toEqual([]);
  });

  test("start empty when their data can't be copied, and then every setup runs again", async () => {
    // The rejecting callback makes the copy of the data fail, while the start itself still has to
    // succeed with an empty store.
    const { docker, runner, services, target } = await serviceSandbox(() => Promise.reject(new Error("No space.")));
    const inside = (command: string) => docker("exec", target.container, "sh", "-c", command);
    // Makes by hand the trace of a setup that passed, so that `l2KeepSetup` has something to carry
    // over.
    inside("mkdir -p /opt/tarn/l2/setup-ok/web && echo key >/opt/tarn/l2/setup-ok/web/setup-ok");
    const passed = () => inside("ls /run/tarn/apps/*/setup-ok");
    await l2KeepSetup(runner)(target);
    expect(passed()).not.toBe("");
    expect(await services.ensure(target, planOf(CACHE), "all")).toEqual(["cache"]);
    // A setup may have filled the data that is now empty, so its mark must be gone once the
    // service has started.
    expect(passed()).toBe("");
    // A new container takes its first steps while its services start.
    await l2KeepSetup(runner)(target);
    // The same step brought the mark back the first time. Now it must find nothing to bring back,
    // or a setup would be skipped although its data is gone.
    expect(passed()).toBe("");
  });

  test("get a new container once their settings changed, and keep their data", async () => {
    const { docker, services, target } = await serviceSandbox();
    // The doubled backslash leaves `\n` for YAML to turn into a line break. Leading dashes, a line
    // break and a dollar sign are what a command line or a shell would most easily spoil;
    // `printenv` below shows that all three arrive.
    const [before, after] = ["{}", '{KEY: "-- one\\n$two"}'].map((environment) =>
      planOf(`cache: {image: "test/redis:7", ports: ["6379"], environment: ${environment}}`),
    ) as [ReturnType<typeof planOf>, ReturnType<typeof planOf>];
    await services.ensure(target, before, "all");
    docker("exec", target.container, "redis-cli", "set", "hat", "wool");
    // The old container still runs and serves, so the status stays `up` and only the note tells of
    // the change.
    expect(await services.status(target, after)).toMatchObject([
      { status: "up", note: expect.stringMatching(/^apps\.yml changed this service/) },
    ]);
    // The plan with the changed settings goes in here: the restart stops the old container, and
    // the start that follows sees that its settings differ and makes a new one.
    await services.restart(target, after, ["cache"]);
    expect(await services.status(target, after)).toMatchObject([{ status: "up", note: null }]);
    expect(docker("exec", `${target.container}-cache`, "printenv", "KEY")).toBe("-- one\n$two");
    expect(docker("exec", target.container, "redis-cli", "get", "hat")).toBe("wool");
  });

  test("tell why they do not run", async () => {
    const { docker, labelled, services, target } = await serviceSandbox();
    // Takes the very name that the container of the cache would get, so the service finds it
    // occupied.
    const foreign = ["run", "-d", ...labelled, "--name", `${target.container}-cache`, "test/redis:7"];
    const stranger = docker(...foreign);
    // Each service fails in a way of its own: a name that is taken, an image that cannot be
    // pulled, a container that cannot start, a program that exits with an error, and a check that
    // fails each time.
    const plan = planOf(
      CACHE,
      `gone: {image: "127.0.0.1:1/none:1"}`,
      `broken: {image: "test/redis:7", environment: {A: b}, options: {dataPaths: [/proc]}}`,
      `ends: {image: "test/postgres:15", environment: {PGDATA: /none}}`,
      `slow: {image: "test/redis:7", ports: ["80"], healthcheck: {test: ["CMD", "false"], interval: 1s, timeout: 1s, retries: 1}}`,
    );
    const started = await services.ensure(target, plan, "all");
    // `ends` and `slow` count as started because Docker did start their containers. What became of
    // them afterwards shows only in the status.
    expect(started).toEqual(["ends", "slow"]);
    const entries = await services.status(target, plan);
    expect(entries.map(({ name, status, note }) => [name, status, note])).toEqual([
      ["cache", "error", expect.stringContaining("so it was left alone.")],
      ["gone", "error", expect.stringMatching(/^Could not pull 127\.0\.0\.1:1\/none:1: ./)],
      ["broken", "error", expect.stringMatching(/^Could not start broken: ./)],
      ["ends", "error", "Its container exited with an error; its log says why."],
      ["slow", "unhealthy", "Its apps.yml healthcheck fails."],
    ]);
    // One container that belongs to someone else refuses the whole call, before `slow` is touched.
    await expect(services.stop(target, plan, ["cache", "slow"])).rejects.toThrow("so it was left alone.");
    // Without `-a` only running containers are listed. `--no-trunc` is needed because `docker run
    // -d` printed the full id.
    expect(docker("ps", "-q", "--no-trunc", "--filter", `id=${stranger}`)).toBe(stranger);
  });

  test("do not wait for the image of another one, which the person may stop meanwhile", async () => {
    const { services, target } = await serviceSandbox();
    // Two gates replace any sleeping: `asked` opens when the pull has reached the registry, and
    // `answered` holds back the reply until the test lets it go.
    const { promise: asked, resolve: ask } = Promise.withResolvers<void>();
    const { promise: answered, resolve: answer } = Promise.withResolvers<void>();
    const registry = createServer((_, response) => {
      ask();
      void answered.then(() => response.writeHead(404).end());
    });
    // Port 0 lets the system pick a free one, which the image's name then carries.
    await new Promise<void>((listening) => registry.listen(0, "127.0.0.1", listening));
    onTestFinished(() => void registry.close());
    const { port } = registry.address() as AddressInfo;
    const plan = planOf(CACHE, `far: {image: "127.0.0.1:${port}/far:1"}`);
    // Not awaited yet: it cannot end before `answer()` is called further down.
    const ensured = services.ensure(target, plan, "all");
    await asked;
    await services.waitReady(target, plan, ["cache"]);
    expect(await services.status(target, plan)).toMatchObject([{ status: "up" }, { status: "starting" }]);
    // Has to return while the registry is still silent. If a stop waited for the pull, the test
    // would hang here.
    await services.stop(target, plan, ["far"]);
    answer();
    expect(await ensured).toEqual(["cache"]);
  });

  test("get no folder of this machine, whatever their image calls its own", async () => {
    const { docker, services, target } = await serviceSandbox();
    const outside = await temporaryFolder();
    // Split at its commas, this one path would read as several mount options that bind the folder
    // `outside`. The service must be refused instead, and the folder stay empty.
    const folder = `/etc/apt,src=out-${target.workspaceId},volume-opt=type=none,volume-opt=o=bind,volume-opt=device=${outside}`;
    const image = `tarnwick-test/${target.workspaceId}`;
    docker("commit", "--change", `VOLUME ["${folder}"]`, target.container, image);
    const plan = planOf(`db: {image: "${image}"}`);
    expect(await services.ensure(target, plan, "all")).toEqual([]);
    expect(await readdir(outside)).toEqual([]);
    const [entry] = await services.status(target, plan);
    expect(entry?.note).toMatch(/keeps data in a folder that Docker mounts cannot express\.$/);
  });

  test("start from kept data as a whole, also after a start that was killed in between", async () => {
    const source = `tarn-source-${randomUUID()}`;
    // The callback names the volume to start from; here it is one that the test fills itself.
    const { docker, labelled, services, target } = await serviceSandbox(async () => source);
    const volume = serviceVolumeName(target.container, "cache", "/data");
    docker("volume", "create", ...labelled, source);
    const fill = (name: string, text: string) =>
      docker("run", "--rm", "-v", `${name}:/data`, L0_BASE_IMAGE, "sh", "-c", `echo ${text} >/data/hats`);
    fill(source, "wool");
    const ofService = [...labelled, "--label", `${LABEL_SERVICE}=cache`];
    // The volume and its `-seeding` companion together are what a start leaves behind when it is
    // killed while copying.
    for (const name of [volume, `${volume}-seeding`]) docker("volume", "create", ...ofService, name);
    fill(volume, "half");
    await services.ensure(target, planOf(CACHE), "all");
    // `half` here would mean that the unfinished copy had been taken for whole.
    expect(docker("exec", `${target.container}-cache`, "cat", "/data/hats")).toBe("wool");
  });

  test("make data anew that a first start could not finish, and never what they once served", async () => {
    const { docker, services, target } = await serviceSandbox();
    const image = `tarnwick-test/${target.workspaceId}`;
    // As a database does, it takes what lies there for its own, whole or not.
    const script = [
      "[ ! -e begun ] || exit 3",
      '[ "$ROOM" != none ] || { touch begun; exit 1; }',
      '[ "$ROOM" != lost ] || exit 1',
      "exec redis-server --save 1 1",
    ].join("; ");
    // `JSON.stringify` gives the exec form of `CMD`, which hands the script to `sh` as one
    // argument with its quotes intact.
    const changes = ["VOLUME /data", "WORKDIR /data", `CMD ${JSON.stringify(["sh", "-c", script])}`];
    docker("commit", ...changes.flatMap((change) => ["--change", change]), target.container, image);
    const withRoom = (room: string) =>
      planOf(`cache: {image: "${image}", ports: ["6379"], environment: {ROOM: ${room}}}`);
    // The room is part of the environment, so another room means other settings and a new
    // container over the same data.
    const startWith = async (room: string) => {
      await services.ensure(target, withRoom(room), "all");
      return (await services.status(target, withRoom(room)))[0];
    };
    const redis = (...command: string[]) => docker("exec", target.container, "redis-cli", ...command);

    expect(await startWith("none")).toMatchObject({ status: "error", exitCode: 1 });
    // The script exits with 3 if it finds the file `begun`. A second 1 therefore shows that the
    // data of the failed first start was thrown away.
    expect(await startWith("none")).toMatchObject({ status: "error", exitCode: 1 });
    expect(await startWith("enough")).toMatchObject({ status: "up" });
    redis("set", "hat", "wool");
    // Writes the value to disk at once, so the later starts have something to find.
    redis("save");
    await services.stop(target, withRoom("enough"), ["cache"]);
    // Fails just as a first start would, but on data that has already served. The value read at
    // the end proves that it was kept.
    expect(await startWith("lost")).toMatchObject({ status: "error", exitCode: 1 });
    expect(await startWith("enough")).toMatchObject({ status: "up" });
    expect(redis("get", "hat")).toBe("wool");
  });
});
