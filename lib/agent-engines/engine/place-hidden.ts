import { readdir, readFile, realpath } from "node:fs/promises";
import { homedir, tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import type { SourceEnvironment } from "../account-environment.ts";

const contextSchema = z.object({ Endpoints: z.object({ docker: z.object({ Host: z.string() }) }) });

/**
 * Where programs listen that run any command for whoever asks, and do so without the limit of the one that asks: Docker
 * under its several names, the keepers of terminals and servers, and editors.
 */
export async function unlimitedHelpers(environment: SourceEnvironment): Promise<string[]> {
  const { DOCKER_CONFIG, DOCKER_HOST, HOME = homedir(), PM2_HOME, TMUX_TMPDIR = "/tmp" } = environment;
  const { uid, username } = userInfo();
  const inHome = [
    ...[".docker/run", ".docker/desktop", "Library/Containers/com.docker.docker/Data"],
    ...[".orbstack/run", ".colima", ".rd/docker.sock", ".local/share/containers/podman/machine", ".screen"],
    ...[".pm2", ".local/share/wezterm"],
    // The keys to the running kernels of notebooks.
    ...["Library/Jupyter/runtime", ".local/share/jupyter/runtime"],
  ];
  const endpoints = [DOCKER_HOST, ...(await contextEndpoints(DOCKER_CONFIG ?? join(HOME, ".docker")))];
  const paths = [
    "/var/run/docker.sock",
    ...endpoints.flatMap((endpoint) => (endpoint?.startsWith("unix://") ? [endpoint.slice("unix://".length)] : [])),
    ...inHome.map((path) => join(HOME, path)),
    ...["podman", ".screen", `zellij-${uid}`, `emacs${uid}`, `nvim.${username}`].map((name) => join(tmpdir(), name)),
    join(TMUX_TMPDIR, `tmux-${uid}`),
    ...(PM2_HOME ? [PM2_HOME] : []),
  ];
  return Promise.all(paths.map((path) => realpath(path).catch(() => path)));
}

/** The daemons that Docker's program can be switched to. */
async function contextEndpoints(config: string): Promise<string[]> {
  const folder = join(config, "contexts/meta");
  const names = await readdir(folder).catch(() => []);
  const read = async (name: string) => {
    const context = await readFile(join(folder, name, "meta.json"), "utf8")
      .then(JSON.parse, () => null)
      .catch(() => null);
    return contextSchema.safeParse(context).data?.Endpoints.docker.Host ?? "";
  };
  return Promise.all(names.map(read));
}
