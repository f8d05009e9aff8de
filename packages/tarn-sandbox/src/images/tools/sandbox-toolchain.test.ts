/*
 * Runs the toolchain against real containers of the base image. Each test starts its own container
 * with its own toolchain, asks for tools through `ensure` or `tryAgain`, and then looks inside
 * with a login shell that does not go through the toolchain. The `onWork` mock counts the installs
 * that were really begun, which the returned state alone does not show.
 */
import { expect, test, vi } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { LABEL_INSTALLATION } from "../../adapters/docker/names.ts";
import { DockerLocator } from "../../adapters/docker/workspace/location.ts";
import { L0_BASE_IMAGE } from "../base/base-image.ts";
import { SandboxToolchain } from "./sandbox-toolchain.ts";

async function withContainer(options: Partial<ConstructorParameters<typeof SandboxToolchain>[0]> = {}) {
  const { docker, installationId, runner } = testDocker();
  const { endpoint } = await new DockerLocator(runner).read();
  const label = `${LABEL_INSTALLATION}=${installationId}`;
  const container = docker("run", "-d", "--init", "--label", label, L0_BASE_IMAGE, "sleep", "infinity");
  const log = vi.fn();
  const toolchain = new SandboxToolchain({ docker: runner, log, ...options });
  const onWork = vi.fn();
  return {
    log,
    onWork,
    ensure: (...tools: string[]) => toolchain.ensure({ container, endpoint }, tools, { onWork }),
    tryAgain: (...tools: string[]) => toolchain.ensure({ container, endpoint }, tools, { onWork, again: true }),
    shell: (command: string) => docker("exec", container, "bash", "-lc", command),
  };
}

describeWith("a Docker engine", "the tools of a container", () => {
  test("are installed once, and gone when nothing declares them any more", async () => {
    const { ensure, onWork, shell } = await withContainer();
    // Puts /usr/bin first, as a Nix profile might. The tools' own profile script sorts after
    // nix.sh, so its folders must still win.
    shell("echo 'export PATH=/usr/bin:$PATH' >/etc/profile.d/nix.sh");
    const tools = ["jq", "nodejs_22", "pnpm@9.12.3", 'run:echo "it\'s $(jq --version)" >/root/ran'];
    // Calls for one container queue up: the second checks only after the first has installed, and
    // so finds the tools current.
    const [first, second] = await Promise.all([ensure(...tools), ensure(...tools)]);
    expect([first, second]).toEqual([
      { state: "installed", tools },
      { state: "current", tools },
    ]);
    expect(onWork).toHaveBeenCalledOnce();
    expect(shell("command -v jq; pnpm --version; cat /root/ran")).toMatch(
      /^\/opt\/tarn\/l1-tools\/bin\/jq\n9\.12\.3\nit's jq-/,
    );
    expect(shell("echo $CPATH")).toBe("/opt/tarn/l1-tools/include");
    // An empty list never reaches the install, so the check itself has to take the tools away.
    // "none" is also what a failed check gives here, hence the look at the path below.
    expect(await ensure()).toEqual({ state: "none" });
    expect(shell("command -v jq")).toBe("/usr/bin/jq");
  });

  test("that fail to install say why, nothing that depends on them runs, and no run tries the same again", async () => {
    const { ensure, onWork, shell, tryAgain } = await withContainer();
    // The text ends in a colon because output of the install must follow; without any, the reason
    // would end in a full stop.
    const failed = {
      state: "failed",
      reason: expect.stringContaining("broken, run: touch /ran from apps.yml tools: "),
    };
    expect(await ensure("broken", "run:touch /ran")).toMatchObject(failed);
    // This reason is rebuilt from what the check prints about the earlier failure, without a new
    // install.
    expect(await ensure("broken", "run:touch /ran")).toMatchObject(failed);
    expect(onWork).toHaveBeenCalledOnce();
    expect(await tryAgain("broken", "run:touch /ran")).toMatchObject(failed);
    expect(onWork).toHaveBeenCalledTimes(2);
    expect(shell("ls /ran /opt/tarn/l1-tools.spec 2>/dev/null")).toBe("");
    expect(await ensure("run:exit 3")).toMatchObject({ reason: "Could not install run: exit 3 from apps.yml tools." });
  });

  test("that take too long are given up, with everything that they began", async () => {
    const { ensure, shell } = await withContainer({ installTimeoutMs: 2_000 });
    // One sleep runs in the background, so ending only the command in front would leave it behind.
    const endless = "run:sleep 4321 & sleep 4321";
    const reason = "Could not install run: sleep 4321 & sleep 4321 from apps.yml tools within 2 seconds.";
    expect(await ensure(endless)).toMatchObject({ state: "failed", reason });
    // The container's own `sleep infinity` may show up once; a second sleep would be a leftover.
    expect(shell("ls /opt/tarn/l1-tools.spec 2>/dev/null; ps -eo comm")).not.toMatch(/l1-tools|sleep\n.*sleep/s);
  });
});
