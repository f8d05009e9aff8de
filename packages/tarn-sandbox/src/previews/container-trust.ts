import { createHash, X509Certificate } from "node:crypto";
import { previewHostname } from "#shared/sandbox/preview-https.ts";
import type { ContainerTarget, DockerRunner } from "../adapters/docker/runner.ts";
import { checked } from "../adapters/docker/runner.ts";
import { sandboxFile } from "../sandbox-file.ts";

const SCRIPT = sandboxFile("previews/container-trust.sh");
const TIMEOUT_MS = 30_000;

/**
 * Makes what has a container find the hosts of its previews, and trust the authority behind them. `rootCertificate` reads
 * the authority's root.
 */
export function previewSandboxWriter(
  docker: DockerRunner,
  rootCertificate: () => Promise<string>,
): (target: ContainerTarget, hosts: readonly string[]) => Promise<void> {
  /** What each container was told last, and in which of its lives: its names go when it stops. */
  const told = new Map<string, string>();

  return async ({ endpoint, container }, hosts) => {
    const names = [...new Set(hosts)].sort();
    const root = await rootCertificate().catch((error) => {
      if (names.length === 0 && error.code === "ENOENT") return null;
      throw error;
    });
    if (root === null) return;

    const inspect = ["--host", endpoint, "inspect", "--format", "{{.Id}} {{.State.StartedAt}}", container];
    const [id, startedAt] = (await checked(docker, inspect)).split(" ");
    const key = `${endpoint}:${id}`;
    const signature = createHash("sha256")
      .update(`${startedAt}${JSON.stringify(names)}${root}`)
      .digest("hex");
    if (told.get(key) === signature) return;
    if (!names.every((name) => previewHostname.safeParse(name).success))
      throw new Error("Invalid sandbox preview host.");
    if (!new X509Certificate(root).ca) throw new Error("The preview certificate is not a CA.");

    const shell = ["bash", "--noprofile", "--norc", "-s", "--", root.trim(), ...names];
    const run = ["--host", endpoint, "exec", "--interactive", "--user", "0", container, ...shell];
    await checked(docker, run, { input: SCRIPT, timeoutMs: TIMEOUT_MS });
    told.set(key, signature);
  };
}
