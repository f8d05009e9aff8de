import type { ContainerTarget } from "../adapters/docker/runner.ts";
import { containerRunnerFiles, secretDotenvDirs } from "../adapters/docker/runner-files/container-runner-files.ts";
import type { EnsuredContainer } from "../adapters/docker/workspace/workspace-containers.ts";
import type { Env } from "../definition/plan/env-layers.ts";
import type { RuntimePlan } from "../definition/plan/environment-plan.ts";
import { reasonOf } from "../failure-text.ts";
import type { LaunchSecrets, RunnerFiles, RunnerFilesWritten, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { RuntimePlans } from "./runtime-plans.ts";

/** Has the shells of a container know what its apps know. None of it fails: shells then know less. */
export class ShellEnv {
  readonly #context: EngineContext;
  readonly #plans: Pick<RuntimePlans, "secretsForLaunch">;
  /**
   * What was written since each container started: its memory is empty after a start. A write that a new start overtook
   * notes its end on a record that nobody has any more.
   */
  readonly #starts = new Map<string, { written: boolean }>();
  /** The container whose profile was written, among those that had its name, and the addresses in it. */
  readonly #profiles = new Map<string, { generation?: number; domain?: string }>();
  /** The files of the project that were last told to be kept. */
  readonly #kept = new Map<string, string>();
  /** Stands in where the folders are not stored. */
  readonly #secretDirs = new Map<string, readonly string[]>();

  constructor({ context, plans }: { context: EngineContext; plans: Pick<RuntimePlans, "secretsForLaunch"> }) {
    this.#context = context;
    this.#plans = plans;
  }

  /** Whether shells have had the apps' environments since the container started. */
  wasWritten(container: string): boolean {
    return this.#starts.get(container)?.written ?? false;
  }

  /** To be called whenever a container starts anew by anything but an ensure, which `writeProfile` hears of. */
  forget(container: string): void {
    this.#starts.delete(container);
  }

  /**
   * Writes the runners, the environments and the generated dotenv files. "secrets-failed" when a dotenv file could not
   * be brought up to date that holds saved secrets.
   */
  async writeShellEnv(
    sandboxId: string,
    workspace: SandboxWorkspace,
    target: ContainerTarget,
    runtimePlan: RuntimePlan,
    saved?: LaunchSecrets,
  ): Promise<"written" | "secrets-failed" | false> {
    const { deps, log } = this.#context;
    const { container } = target;
    const write = deps.containers.shellEnv;
    if (!write) return false;
    const start = this.#starts.get(container) ?? { written: false };
    this.#starts.set(container, start);
    try {
      const secrets = saved ?? (await this.#plans.secretsForLaunch(sandboxId, runtimePlan));
      const files = await this.#files(sandboxId, workspace, runtimePlan, secrets);
      const written = await this.#withSecretDirs(workspace.id, files, (all) => write(target, all));
      start.written = true;
      this.#tell(container, written);
      return written.secretsFailed || secrets.unread ? "secrets-failed" : "written";
    } catch (error) {
      log(`Could not write the apps' shell env into ${container} (${reasonOf(error)}).`);
      return false;
    }
  }

  async #files(
    sandboxId: string,
    workspace: SandboxWorkspace,
    { shells, notices = [], managedAppEnv = {}, unknown }: RuntimePlan,
    secrets: LaunchSecrets,
  ): Promise<RunnerFiles> {
    const { deps, presentApps } = this.#context;
    const checkpoint = workspace.checkpoint ?? deps.sandboxes.workspace(sandboxId)?.checkpoint;
    const files = containerRunnerFiles({
      shells: { ...shells, apps: await presentApps(workspace, shells.apps) },
      secrets: secrets.env,
      managed: managedAppEnv,
      notices: [...notices, ...secrets.notices],
      baseline: checkpoint ? new Set(Object.keys(checkpoint.files)) : null,
    });
    return unknown || secrets.unread ? { ...files, unknown: true } : files;
  }

  /** Writes the files, and takes saved secrets out of those that belong to no app any more. */
  async #withSecretDirs(
    workspaceId: string,
    files: RunnerFiles,
    write: (files: RunnerFiles) => Promise<RunnerFilesWritten>,
  ): Promise<RunnerFilesWritten & { secretsFailed: boolean }> {
    const store = this.#context.deps.secrets?.dotenvDirs ?? {
      read: (id: string) => this.#secretDirs.get(id) ?? [],
      write: (id: string, dirs: readonly string[]) => this.#secretDirs.set(id, dirs),
    };
    const remembered = store.read(workspaceId);
    const carrying = secretDotenvDirs(files);
    const generated = new Set(files.dotenv.map(({ path }) => path));
    const scrub = files.unknown ? [] : remembered.filter((dir) => !generated.has(dotenvOf(dir)));
    const known = [...new Set([...carrying, ...remembered])];
    // Before they are written: a secret that nobody remembers would stay in its file.
    store.write(workspaceId, known);
    const written = await write({ ...files, ...(scrub.length > 0 && { scrub }) });

    const failed = known.filter((dir) => written.failed.includes(dotenvOf(dir)));
    const holding = carrying.filter((dir) => !failed.includes(dir) && !written.kept.includes(dotenvOf(dir)));
    const left = files.unknown ? remembered : failed.filter((dir) => remembered.includes(dir));
    store.write(workspaceId, [...new Set([...holding, ...left])]);
    return { ...written, secretsFailed: failed.length > 0 };
  }

  #tell(container: string, { kept, failed, scrubbed = [] }: RunnerFilesWritten): void {
    const { log } = this.#context;
    if (scrubbed.length > 0)
      log(
        `Removed saved secrets from the generated ${scrubbed.join(", ")} of folders that are no longer an app's in ${container}.`,
      );
    const keptPaths = kept.join(", ");
    if (kept.length > 0 && this.#kept.get(container) !== keptPaths)
      log(
        `Kept the project's own ${keptPaths} in ${container}; the engine generates only files that are not there or that it wrote.`,
      );
    this.#kept.set(container, keptPaths);
    if (failed.length > 0) log(`Could not write the generated ${failed.join(", ")} in ${container}.`);
  }

  /** Has login shells know the addresses of the sandbox, when they changed. */
  async profileDomain(target: ContainerTarget, domain: Env | undefined): Promise<void> {
    const write = this.#context.deps.containers.profile;
    const { container } = target;
    const last = this.#profiles.get(container);
    const text = JSON.stringify(domain ?? {});
    if (!write || text === (last?.domain ?? "{}")) return;
    try {
      await write(target, domain);
      this.#profiles.set(container, { ...last, domain: text });
    } catch (error) {
      this.#context.log(`Could not write the sandbox profile's domain env in ${container} (${reasonOf(error)}).`);
    }
  }

  /** Writes what login shells begin with, once for each container. Whoever ensured one passes on what came of it. */
  async writeProfile({
    action,
    generation,
    ...target
  }: ContainerTarget & Pick<EnsuredContainer, "action" | "generation">): Promise<void> {
    const write = this.#context.deps.containers.profile;
    const { container } = target;
    if (action !== "found") this.forget(container);
    if (!write || this.#profiles.get(container)?.generation === generation) return;
    try {
      await write(target);
      this.#profiles.set(container, { generation });
    } catch (error) {
      this.#context.log(`Could not write the sandbox profile in ${container} (${reasonOf(error)}).`);
    }
  }
}

function dotenvOf(dir: string): string {
  return dir === "." ? ".env" : `${dir}/.env`;
}
