/*
 * Gives a function that runs a shell script in a container, with the paths of two profiles and the
 * text for login shells set as variables ahead of it. It resolves to nothing and throws when the
 * script ends with a code other than 0.
 */
import type { Env } from "../../../definition/plan/env-layers.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import type { ContainerTarget, DockerRunner } from "../runner.ts";
import { DOMAIN_PROFILE, profileText } from "./profile-text.ts";
import { runBash } from "./run-bash.ts";
import { shellVariables } from "./shell-variables.ts";

const WRITE_PROFILE = sandboxFile("adapters/docker/profile/write-profile.sh");
const OUTPUT_BYTES = 16_384;
const MAX_FAILURE = 300;

/** Gives what writes the beginning of login shells into a container. */
export function sandboxProfileWriter(docker: DockerRunner) {
  return async (target: ContainerTarget, domain?: Env): Promise<void> => {
    // Base64 has no quotes, dollar signs or line breaks, so no shell can alter the text on its
    // way.
    const variables = {
      nix_profile: "/etc/profile.d/nix-dev.sh",
      domain_profile: DOMAIN_PROFILE,
      text: Buffer.from(profileText(domain)).toString("base64"),
    };
    const { code, stdout, stderr } = await runBash(
      docker,
      target,
      shellVariables(variables) + WRITE_PROFILE,
      OUTPUT_BYTES,
    );
    // Takes the end of the output, where the last error stands.
    if (code !== 0) throw new Error((stderr.trim() || stdout.trim() || `exit ${code}`).slice(-MAX_FAILURE));
  };
}
