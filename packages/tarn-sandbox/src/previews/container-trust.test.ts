/*
 * Runs previewSandboxWriter against a real container and looks at the result from inside: the
 * lines in /etc/hosts and what openssl accepts. The runner is wrapped so that the test can also
 * tell when Docker was not asked, or not asked to run anything. The steps build on each other:
 * first no authority exists, then one is made, then names change, and at last a restart takes the
 * names away.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { LABEL_INSTALLATION } from "../adapters/docker/names.ts";
import type { DockerRunner } from "../adapters/docker/runner.ts";
import { L0_BASE_IMAGE } from "../images/base/base-image.ts";
import { previewAuthority } from "./certificate-authority.ts";
import { previewSandboxWriter } from "./container-trust.ts";

const HOST = "env-1a2b3c4d.shop.localhost";

describeWith("a Docker engine", "a container", () => {
  test("finds the previews and trusts their authority, also after it was stopped", async () => {
    const { docker, installationId, runner } = testDocker();
    const options = [
      "--label",
      `${LABEL_INSTALLATION}=${installationId}`,
      "--add-host",
      "host.docker.internal:10.1.2.3",
    ];
    const container = docker("run", "--detach", "--init", ...options, L0_BASE_IMAGE, "sleep", "600");
    const endpoint = docker("context", "inspect", "--format", "{{.Endpoints.docker.Host}}");
    const verbs: string[] = [];
    const watched = ((args, ...rest) => {
      // The writer's arguments begin with "--host" and the endpoint, so the third one is the verb,
      // such as inspect or exec.
      verbs.push(args[2]!);
      return runner(args, ...rest);
    }) as DockerRunner;

    const dataDir = await temporaryFolder();
    let root = join(dataDir, "none.crt");
    // The root's path is read at each call. That lets the assignment further down switch the same
    // writer from a missing file to a real certificate.
    const write = previewSandboxWriter(watched, () => readFile(root, "utf8"));
    const target = { endpoint, container };
    // With no hosts, a missing authority is no error and Docker is left alone. With a host the
    // same missing file must fail, and still before the first Docker command.
    await write(target, []);
    await expect(write(target, [HOST])).rejects.toThrow("ENOENT");
    expect(verbs).toEqual([]);

    ({ certificate: root } = await previewAuthority(dataDir, { path: process.env["PATH"]! }));
    // The underscore makes the second name invalid. One bad name refuses the whole list before
    // anything runs in the container.
    await expect(write(target, [HOST, "a_b.shop.localhost"])).rejects.toThrow("Invalid sandbox preview host.");
    expect(verbs).not.toContain("exec");
    await write(target, [`admin--${HOST}`]);
    await write(target, [HOST]);
    await write(target, [HOST, HOST]);
    // Three calls lead to two runs: the last list holds HOST twice, which comes down to the same
    // set as the call before it.
    expect(verbs.filter((verb) => verb === "exec")).toHaveLength(2);

    const names = () => docker("exec", container, "grep", "tarn-local-preview", "/etc/hosts");
    // Only the last list may be found. The admin name of the earlier run has to be gone, not
    // merely joined by the new one.
    expect(names()).toBe(`10.1.2.3 ${HOST} # tarn-local-preview`);
    const certificate = "/usr/local/share/ca-certificates/tarn-local-preview.crt";
    const verify = (...trusted: string[]) => docker("exec", container, "openssl", "verify", ...trusted, certificate);
    expect(verify()).toBe(`${certificate}: OK`);
    // The first check uses the system's defaults; this one uses the bundle file alone, which many
    // programs read instead of the folder of certificates.
    expect(verify("-CAfile", "/etc/ssl/certs/ca-certificates.crt", "-no-CApath")).toBe(`${certificate}: OK`);

    // Docker writes /etc/hosts anew at each start. The start time is part of what the writer
    // remembers, so the same list as before must lead to a new run.
    docker("restart", "--time", "1", container);
    expect(names()).toBe("");
    await write(target, [HOST]);
    expect(names()).toContain(HOST);
  });
});
