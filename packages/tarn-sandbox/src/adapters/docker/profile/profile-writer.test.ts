/*
 * Writes the profile into a real container twice at the same time, then asks login shells there
 * what they ended up with. It also looks at the files themselves: what became of the tools'
 * profile, its mode, and what else lies in the folder afterwards.
 */
import { expect, test } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_INSTALLATION } from "../names.ts";
import { DockerLocator } from "../workspace/location.ts";
import { sandboxProfileWriter } from "./profile-writer.ts";

/**
 * Of these exports the one for LD_LIBRARY_PATH is expected to be gone after the write, and the
 * other two to stay as they are.
 */
const TOOLS = `export PATH="/opt/tarn/l1-tools/bin:\${PATH:-}"
export LD_LIBRARY_PATH="/opt/tarn/l1-tools/lib:\${LD_LIBRARY_PATH:-}"
export CPATH="/opt/tarn/l1-tools/include"`;

describeWith("a Docker engine", "the profile of a container", () => {
  test("gives login shells what they lack, however many write it at once", async () => {
    const { docker, installationId, runner } = testDocker();
    const { endpoint } = await new DockerLocator(runner).read();
    const label = `${LABEL_INSTALLATION}=${installationId}`;
    const container = docker("run", "-d", "--init", "--label", label, L0_BASE_IMAGE, "sleep", "infinity");
    const run = (command: string, shell = "bash") => docker("exec", container, shell, "-lc", command).split("\n");
    const write = sandboxProfileWriter(runner);
    const tools = "/etc/profile.d/nix-dev.sh";
    // An uncommon mode, so that a rewrite which does not keep it shows.
    run(`printf '%s\\n' '${TOOLS}' >${tools}; chmod 640 ${tools}`);

    // If a shell ever ran this value instead of quoting it, `/ran` would exist and appear in the
    // listing below. The certificate file replaces the default one, as the domain's values are
    // merged last.
    const domain = { DOMAIN: "it's $(touch /ran)", SSL_CERT_FILE: "/own.pem" };
    await Promise.all([write({ container, endpoint }, domain), write({ container, endpoint }, domain)]);
    const variables = 'echo "$DOMAIN $SSL_CERT_FILE $NODE_EXTRA_CA_CERTS $NODE_OPTIONS"';
    const values = "it's $(touch /ran) /own.pem /etc/ssl/certs/ca-certificates.crt --max-old-space-size=4096";
    for (const shell of ["bash", "sh"]) expect(run(variables, shell)).toEqual([values]);
    // The inner shell starts with a DOMAIN of its own and keeps it, because the profile sets only
    // what is not set yet.
    expect(
      run(`DOMAIN=own bash -lc 'echo $DOMAIN'; cat ${tools}; stat -c %a ${tools}; ls -I "gawk.*" /etc/profile.d /ran`),
    ).toEqual([
      "own",
      ...TOOLS.split("\n").filter((line) => !line.includes("LD_")),
      "640",
      "/etc/profile.d:",
      "nix-dev.sh",
      "nix-dev.sh.lock",
      "nix.sh",
      "tarn-domain.sh",
      "tarn-domain.sh.lock",
    ]);

    // The writer passes on what Docker printed, so the cause is in the message.
    await expect(write({ container: "nowhere", endpoint })).rejects.toThrow("No such container: nowhere");
  });
});
