/*
 * Launches three units in a real container, stops it, and reads their exit codes and logs out of
 * it while it no longer runs. The order matters: "web" and "odd" must have ended before the stop,
 * and the link must be made while `docker exec` still works.
 */
import { expect, test } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_INSTALLATION } from "../names.ts";
import { DockerLocator } from "../workspace/location.ts";
import { AppRunner } from "./app-runner.ts";
import { SleepingUnits } from "./sleeping-units.ts";

describeWith("a Docker engine", "the units of a container that sleeps", () => {
  test("tell how they had ended and what they wrote, unless that is a link to somewhere else", async () => {
    const { docker, installationId, runner } = testDocker();
    const { endpoint } = await new DockerLocator(runner).read();
    const label = `${LABEL_INSTALLATION}=${installationId}`;
    const container = docker("run", "-d", "--init", "--label", label, L0_BASE_IMAGE, "sleep", "infinity");
    const target = { container, endpoint };
    const apps = new AppRunner({ docker: runner });
    const unit = { workdir: "/workspace", repoDir: null, repoSetup: [], port: null, resetDevArtifacts: false };
    docker("exec", container, "mkdir", "-p", "/workspace");
    const launch = (name: string, startup: string, setup: string[] = []) =>
      apps.launch(target, { ...unit, name, setup, startup: [startup], envScript: "" });
    await launch("web", "echo 'no such höt'; exit 3", ["echo set up"]);
    await launch("worker", "sleep 1000");
    await launch("odd", "exit 1");
    const exitCodes = async () =>
      [...(await apps.inspect(target, ["web", "odd"])).apps.values()].map((one) => one.exitCodes);
    // A launch does not promise that the unit has ended, so this waits until both exit codes are
    // there to be read later.
    await expect.poll(exitCodes).toEqual([[3], [1]]);
    // `docker cp` hands over the link itself rather than what it points to, and its entry is not
    // of the kind "0", so the log below reads as empty.
    docker("exec", container, "ln", "-sf", "/etc/passwd", "/run/tarn/apps/odd/log");
    docker("stop", "-t", "0", container);

    const sleeping = new SleepingUnits(runner);
    // "worker" was still running when the container stopped and has no exit code, and "gone" was
    // never launched, so both are left out.
    const ended = await sleeping.ended(target, ["web", "worker", "gone"]);
    expect([...ended.values()]).toMatchObject([{ name: "web", alive: false, exitCodes: [3] }]);
    // The pattern ends with the line, so it fails if zero bytes that pad the archive stay behind
    // the text, and "ö" fails if its two bytes are not read as UTF-8.
    expect(await sleeping.log(target, "web", "app", 2)).toMatch(/no such höt$/);
    expect(await sleeping.log(target, "web", "setup", 500)).toContain("set up");
    expect(await sleeping.log(target, "odd", "app", 500)).toBe("");
    expect(await sleeping.log(target, "gone", "app", 500)).toBe("");
  });
});
