/*
 * Builds one project's L2 image in a throwaway container and commits it under a tag derived from
 * the state of a private copy. The copy is bind-mounted as the workspace, so what setups write
 * there stays out of a commit until scripts capture it into the container's own filesystem.
 * Control runs from the deps stage through services, owed setups and app warm-up to the commit,
 * and that order matters because later steps read what earlier ones left. A random build id ties
 * the container, folder and volumes together, and cleanup follows both success and failure. A
 * failed setup gives false with a reason, while other trouble throws.
 */
import { randomUUID } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { excludedFromImage } from "#shared/sandbox/excluded-from-image.ts";
import { unlessAborted } from "#shared/waiting.ts";
import { EngineApi } from "../../adapters/docker/engine-api.ts";
import { LABEL_INSTALLATION, LABEL_WORKSPACE, serviceContainerName } from "../../adapters/docker/names.ts";
import { hostOwner, removeTree } from "../../adapters/docker/profile/host-files.ts";
import type { DockerOptions, DockerResult, DockerRunner } from "../../adapters/docker/runner.ts";
import { repoRunnerName } from "../../adapters/docker/runner-files/layout.ts";
import type { ServiceTarget } from "../../adapters/docker/services/service-records.ts";
import { SANDBOX_CONTAINER_ENV } from "../../adapters/docker/workspace/daemon.ts";
import { OwnNetwork } from "../../adapters/docker/workspace/own-network.ts";
import type { EnvironmentPlan, PlannedRepo } from "../../definition/plan/environment-plan.ts";
import type { L2Config } from "../../definition/plan/l2-config.ts";
import { repoKey } from "../../definition/plan/workspace-places.ts";
import { sandboxFile } from "../../sandbox-file.ts";
import type { AppUnits, EngineDependencies, Services } from "../../sandboxes/dependencies.ts";
import { timed } from "../../timing.ts";
import type { SandboxTiers, TierLocation } from "../tiers/sandbox-tiers.ts";
import { setupFilesDigest } from "../tiers/setup-files.ts";
import type { SandboxArch } from "../tiers/tier-keys.ts";
import { l2DepsImageTag, l2ImageTag, l2Labels, localL2Keys } from "../tiers/tier-keys.ts";
import type { TierProgress } from "../tiers/tier-progress.ts";
import { TierNotReady } from "../tiers/tier-queue.ts";
import { BakeUnits } from "./bake-units.ts";
import { buildContainerName, pruneOutputs, removeBuild } from "./build-remains.ts";
import { depsStepLeftOut, parseDepsFacts, setupMarkOf } from "./deps-facts.ts";
import { buildDepsStage } from "./deps-stage.ts";
import type { L2OutputsCacheStore } from "./outputs-cache.ts";
import { setupEffects, setupManifest } from "./setup-effects.ts";

/**
 * Carried by `TierNotReady`, which sets this case apart from a failed setup: that one gives false.
 */
export const BASE_NOT_BUILT =
  "The sandbox base image is not built yet, so the project's L2 waits for the next request.";

/**
 * The default for `#succeeded`, so for commands such as create, start, stop and restart. Options
 * that a caller passes replace it whole.
 */
const STEP = { timeoutMs: 5 * 60_000 };
/**
 * For work that grows with the project: the scripts of `#checked` by default, the change of owner
 * and the commit.
 */
const LONG = { timeoutMs: 15 * 60_000 };
/**
 * The facts come back over standard output and are parsed as one text, hence the room of 64 MiB.
 * `#checked` refuses output that is marked as truncated, so half a list is not taken for a whole
 * one.
 */
const FACTS = { timeoutMs: 5 * 60_000, maxBytes: 64 * 1_024 * 1_024 };
/** Seconds that a service has to write down what it holds. */
const SERVICE_STOP_S = "20";
/**
 * Counted in characters from the end of stderr, where a command tends to say what stopped it.
 */
const MAX_REASON = 300;
const SHOWN_PATHS = 3;

/**
 * The text is read on the host when this module loads and is passed to `bash -c`, so no image has
 * to contain the script.
 */
const script = (name: string) => sandboxFile(`images/bake/${name}.sh`);
const HYDRATE = script("l2-hydrate");
const CAPTURE = script("l2-capture");
const DROP = script("l2-drop");
const CLEAN = script("l2-clean");
const DEPS_FACTS = script("deps-facts");

/**
 * The few fields of a container's inspection that are needed. `Name` is optional because a bind
 * mount has none.
 */
const containerSchema = z.object({
  Mounts: z.array(z.object({ Type: z.string(), Name: z.string().optional(), Destination: z.string() })),
});

/** A copy of a project's folder. */
export type ProjectCopy = {
  /** Names the state of the project that it is of. */
  source: string;
  /**
   * The local env files are listed apart, in `env`. The bake joins them to these only where an
   * image may carry them.
   */
  files: readonly string[];
  /** By path, the SHA-256 of the content; null for a file that was not there. */
  hashes: ReadonlyMap<string, string | null>;
  /**
   * The fingerprint goes into the image's labels, so a fork can tell which env files the setups
   * saw.
   */
  env: { files: readonly string[]; fingerprint: string };
};

/**
 * What bakes have in common; `BakeRequest` holds what is particular to one image.
 */
export type BakeOptions = {
  docker: DockerRunner;
  tiers: SandboxTiers;
  apps: AppUnits;
  services: Pick<Services, "ensure" | "status">;
  outputs: L2OutputsCacheStore;
  /** Where copies of projects lie while their images are made. */
  scratchDir: string;
  /** Copies the project's folder, with the local files that threads get. */
  copyProject(projectId: string, folder: string): Promise<ProjectCopy>;
  presets?: Pick<NonNullable<EngineDependencies["presets"]>, "sync"> | undefined;
  log(message: string): void;
  settleMs?: number;
};

export type BakeRequest = {
  location: TierLocation;
  arch: SandboxArch;
  projectId: string;
  /**
   * The container starts from this image when there is no deps stage to start from.
   */
  l1Tag: string;
  plan: EnvironmentPlan;
  config: L2Config;
  /** Whether the setups of repositories may run beside each other. */
  parallel: boolean;
};

/** Makes a project's L2: its services start, its setups run, its apps boot, and what comes of it is kept as an image. */
export class L2Bake {
  readonly #options: BakeOptions;
  readonly #request: BakeRequest;
  /**
   * Names the container, the scratch folder and the workspace, and cleanup finds them by it. It is
   * random per instance, so bakes that run beside each other share none of these.
   */
  readonly #id = randomUUID();
  readonly #dir: string;
  /** The project's copy, which is the container's workspace. */
  readonly #files: string;
  /**
   * Has the shape of a thread's workspace, so services and apps can be started in the build
   * container as they are in a sandbox.
   */
  readonly #target: ServiceTarget;
  /** Why the last setup failed. */
  failure: string | null = null;

  constructor(options: BakeOptions, request: BakeRequest) {
    this.#options = options;
    this.#request = request;
    this.#dir = join(options.scratchDir, this.#id);
    this.#files = join(this.#dir, "files");
    this.#target = {
      container: buildContainerName(options.tiers.installationId, this.#id),
      endpoint: request.location.endpoint,
      workspaceId: this.#id,
    };
  }

  /** Gives whether the image is there. It leaves nothing else behind. */
  async run(): Promise<boolean> {
    const { docker, tiers } = this.#options;
    const { endpoint } = this.#target;
    // An object rather than a return value: `#bake` writes the tag into it before the deps stage
    // is built, so the `finally` below knows the tag even when that stage throws.
    const made: { depsTag: string | null } = { depsTag: null };
    let tag: string | null;
    try {
      tag = await this.#bake(made);
    } finally {
      // The container goes before the folder, because the folder is mounted in it.
      await removeBuild({ docker, tiers, endpoint }, { buildId: this.#id, ...made });
      await removeTree(this.#dir, { docker, endpoint, image: tiers.baseImage });
    }
    // Returns before `#makeRoom`, so a failed setup does not cost the project the images it
    // already has.
    if (tag === null) return false;
    await this.#makeRoom(tag);
    return true;
  }

  /** Removes the images that this one replaces, and what was kept beside them. */
  async #makeRoom(tag: string): Promise<void> {
    const { tiers } = this.#options;
    const { location, projectId } = this.#request;
    await tiers.markUsed(tag);
    await tiers.sweep(location, { tier: "L2", projectId, keep: tag });
    await pruneOutputs(this.#options, location);
  }

  /** Gives the image's tag; null when a setup failed. */
  async #bake(made: { depsTag: string | null }): Promise<string | null> {
    const { copyProject, log, outputs, presets, services, tiers } = this.#options;
    const { arch, config, l1Tag, location, parallel, plan, projectId } = this.#request;
    const { installationId, signal } = tiers;
    this.#report("Copying the project");
    // Readable by its owner alone, since the copy includes the project's local env files.
    await mkdir(this.#dir, { recursive: true, mode: 0o700 });
    // The copy comes before the key, which is made from the copy's own `source`. The image is thus
    // named after the files that went into it, even if the project changes meanwhile.
    const copy = await this.#unlessAborted(copyProject(projectId, this.#files));
    const { source, hashes, env } = copy;
    // The list that setup outputs are told apart from. A path in both lists counts once, and env
    // files that images exclude are left off.
    const projectFiles = [...new Set([...copy.files, ...env.files.filter((path) => !excludedFromImage(path))])];
    const baseId = await tiers.images.baseId(location);
    if (!baseId) throw new TierNotReady(BASE_NOT_BUILT);
    // Another tool, architecture, source, config or base image makes another key, and so another
    // tag.
    const { key, toolchain } = localL2Keys({ tools: plan.tools, arch, source, config, baseId });
    const tag = l2ImageTag(installationId, projectId, key);
    // What is not committed makes it another state than the one that was asked for, and that may be baked already.
    if (await tiers.l2Current(location, projectId, key)) return tag;
    // Taken before any setup runs, because a setup may change the very files that it covers.
    const setupDigest = await this.#unlessAborted(setupFilesDigest(this.#files, copy.files));
    log(`Building the sandbox L2 ${tag} from ${l1Tag}.`);

    // Set before the build starts, so that a stage that breaks off halfway is still removed by
    // `run`.
    made.depsTag = l2DepsImageTag(installationId, projectId, key);
    const depsTag = await this.#timed("depsStage", () =>
      buildDepsStage({
        tiers,
        location,
        log,
        report: (progress) => this.#report(progress.label, progress.step),
        projectId,
        key,
        l1Tag,
        dir: this.#dir,
        projectFiles,
        hashes,
        envFingerprint: env.fingerprint,
        plan,
        parallel,
      }),
    );
    // Without a deps image the container starts from L1. There is then nothing to hydrate, and
    // `setUp` below gets an empty list of owed repositories.
    await this.#start(depsTag ?? l1Tag);
    const deps = depsTag
      ? await this.#timed("tailHydrate", () => this.#takeOver(projectFiles, hashes))
      : { owed: [], leftOut: [] };

    // Services come before the owed setups, which may be owed just because they need one, such as
    // a setup that waits for its database.
    await this.#timed("tailServices", () => this.#startServices(services));
    await this.#unlessAborted(
      Promise.resolve(presets?.sync?.prepare({ ...this.#target, hostPath: this.#files }, plan)),
    );
    // The manifest below is read on the host, so the files that the container wrote need the
    // host's owner first.
    await this.#takeOwnership();
    // Taken once the deps stage's outputs are in the workspace. What differs from it later is the
    // work of the steps below, not of that stage.
    const baseline = { manifest: await this.#unlessAborted(setupManifest(this.#files)), hashes };

    const units = new BakeUnits({
      apps: this.#options.apps,
      target: this.#target,
      plan,
      files: this.#files,
      // Commands of the units go through `#exec`, so they get the same endpoint, container and
      // abort signal as the rest.
      exec: (text, args, options) => this.#exec(text, args, options),
      signal,
      report: (label) => this.#report(label),
      log,
      settleMs: this.#options.settleMs,
    });
    // A failing setup is an expected outcome: its reason is kept for the caller and no image is
    // saved.
    this.failure = await units.setUp(deps.owed);
    if (this.failure !== null) {
      log(`The sandbox L2 build stopped: ${this.failure}`);
      return null;
    }
    // Comes before the effects are read, so files that the apps write on their first start are
    // captured too.
    if (units.runsApps) {
      this.#report("Warm-booting the apps");
      await this.#timed("tailWarm", () => units.warm());
    }
    await units.stop();
    // Ends whatever the setups left running, which would go on writing.
    await this.#succeeded("restarting the build container", ["restart", "-t", "1", this.#target.container]);
    // The setups and apps may have written files as root since the first time, and the host reads
    // them next.
    await this.#takeOwnership();

    // With a deps stage its outputs are in the image already, so only changes against the baseline
    // are captured. Without one, all outputs are.
    const effects = await this.#timed("tailEffects", () =>
      this.#unlessAborted(setupEffects(this.#files, projectFiles, baseline, { changedOnly: depsTag !== null })),
    );
    // A path that both stages left out is named once. One such path is enough to withhold the
    // setup digest below.
    const leftOut = [...new Set([...deps.leftOut, ...effects.leftOut])];
    if (leftOut.length > 0)
      log(
        `The sandbox L2's setup changed ${leftOut.length === 1 ? "a path" : `${leftOut.length} paths`} an image does not carry (${shown(leftOut)}), so sandboxes forked from it run setup.`,
      );
    // A commit takes the container's filesystem as it stands, so cleaning comes last, after
    // outputs were dropped and captured. A list without paths skips its script.
    await this.#timed("tailCapture", async () => {
      if (effects.removed.length > 0) await this.#checked("dropping the removed setup outputs", DROP, effects.removed);
      if (effects.outputs.length > 0) await this.#checked("capturing the setup outputs", CAPTURE, effects.outputs);
      await this.#checked("cleaning the container", CLEAN);
    });

    this.#report("Saving the image");
    const dataVolumes = await this.#keepServiceData(key);
    // A program that a setup left there could lead the copying below to the person's own files through a link.
    await this.#succeeded("ending the build container", ["stop", "-t", "1", this.#target.container]);
    // Measured again without a baseline: the image's layers add up, but the cache on the host has
    // to hold the full set of outputs by itself.
    const hostOutputs = await this.#timed("tailHostOutputs", async () => {
      const made = await this.#unlessAborted(setupEffects(this.#files, projectFiles));
      return outputs.capture(this.#files, made.outputs, signal);
    });
    // A null digest tells forks that the image does not hold all that setup did. If nothing was
    // left out, the digest from before the setups is stored.
    const labels = l2Labels({
      installationId,
      projectId,
      key,
      toolchain,
      source,
      baseId,
      envFingerprint: env.fingerprint,
      setupDigest: leftOut.length === 0 ? setupDigest : null,
      hostOutputs,
      dataVolumes,
    });
    // Every label becomes two arguments, `-c` and a `LABEL` instruction, so two labels give four.
    const changes = Object.entries(labels).flatMap(([name, value]) => ["-c", `LABEL ${name}=${value}`]);
    await this.#timed("tailCommit", () =>
      this.#succeeded("saving the image", ["commit", ...changes, this.#target.container, tag], LONG),
    );
    log(`Built the sandbox L2 ${tag}.`);
    return tag;
  }

  async #start(image: string): Promise<void> {
    const { container, workspaceId } = this.#target;
    const labels = { [LABEL_INSTALLATION]: this.#options.tiers.installationId, [LABEL_WORKSPACE]: workspaceId };
    const api = new EngineApi(this.#target.endpoint);
    // The network has the container's name and must exist before `create` refers to it.
    await new OwnNetwork({ api, name: container, labels }).make();
    // `--pull=never` makes a missing image an error instead of a download. `sleep infinity` keeps
    // the container up for the `exec` calls, and `--init` reaps processes that setups leave
    // orphaned.
    await this.#succeeded("making the build container", [
      ...["create", "--pull=never", "--name", container, "--hostname", "tarn-l2-build", "--init"],
      ...["--network", container, "--security-opt", "no-new-privileges"],
      ...Object.entries(labels).flatMap(([name, value]) => ["--label", `${name}=${value}`]),
      ...["--mount", `type=bind,src=${this.#files},dst=/workspace`, "--workdir", "/workspace"],
      ...Object.entries(SANDBOX_CONTAINER_ENV).map(([name, value]) => `--env=${name}=${value}`),
      ...[image, "sleep", "infinity"],
    ]);
    await this.#succeeded("starting the build container", ["start", container]);
  }

  /** Takes over what the setups made that ran without services. Gives those that have to run again. */
  async #takeOver(
    projectFiles: readonly string[],
    hashes: ReadonlyMap<string, string | null>,
  ): Promise<{ owed: PlannedRepo[]; leftOut: string[] }> {
    const { log } = this.#options;
    // The outputs go into the workspace first, since the comparison with the project's files and
    // any setup that runs again build on them.
    await this.#checked("hydrating the deps stage's outputs", HYDRATE, [], LONG);
    const facts = parseDepsFacts(await this.#checked("reading the deps stage's facts", DEPS_FACTS, [], FACTS));
    const repos = this.#request.plan.repos.filter(({ setup }) => setup.length > 0);
    // Order decides here. If `api` was not done and `lib` after it was, `api` is deferred and
    // `lib` runs again after it. With `lib` first, `lib` is carried over and only `api` is owed.
    const deferred: PlannedRepo[] = [];
    const again: PlannedRepo[] = [];
    const after: PlannedRepo[] = [];
    const carried: string[] = [];
    const leftOut: string[] = [];
    for (const repo of repos) {
      const dir = repoKey(repo.dir);
      const step = facts.steps.get(repoRunnerName(dir));
      // A repository without a recorded step has no changes to report; whether it is done is
      // decided by its mark.
      const changed = step ? await depsStepLeftOut(step, projectFiles, hashes) : [];
      leftOut.push(...changed);
      if (!facts.done.has(dir)) deferred.push(repo);
      else if (changed.length > 0) again.push(repo);
      // It may have built on what an earlier one does only now.
      else if (deferred.length + again.length > 0) after.push(repo);
      else carried.push(setupMarkOf(dir));
    }
    // The script cuts each argument to its last part: for `/run/tarn/apps/.repo@lib` it copies the
    // mark from `/opt/tarn/l2/setup-ok/.repo@lib/`. A mark that is not there fails the bake
    // through `set -e`.
    const kept = carried.map((mark) => `/run/tarn/apps/${mark}`);
    if (kept.length > 0)
      await this.#checked(
        "taking over the setups",
        'set -e; for m; do mkdir -p "$m"; cp "/opt/tarn/l2/setup-ok/${m##*/}/setup-ok" "$m/"; done',
        [],
        STEP,
        kept,
      );
    if (deferred.length > 0)
      log(
        `The sandbox L2 deps stage deferred the repo setup${ofFolders(deferred)} (it failed or ran out of time without the services); it runs in the service tail.`,
      );
    if (again.length > 0)
      log(
        `The sandbox L2 deps stage's repo setup${ofFolders(again)} changed what an image does not carry (${shown(leftOut)}); it runs again in the service tail.`,
      );
    if (after.length > 0)
      log(
        `The repo setup of ${foldersOf(after)} runs again in the service tail too, after the repositories before it.`,
      );
    // Filtering the plan's list keeps its order, which joining the three groups would lose.
    return { owed: repos.filter((repo) => [...deferred, ...again, ...after].includes(repo)), leftOut };
  }

  async #startServices(services: BakeOptions["services"]): Promise<void> {
    const { services: planned } = this.#request.plan;
    if (planned.run.length === 0) return;
    this.#report("Starting services");
    await this.#unlessAborted(services.ensure(this.#target, planned, "all"));
    // Asked for after `ensure`, because a service can fail without an exception there. One that is
    // still starting passes, and entries without a kind are not judged. All failures go into one
    // error.
    const entries = await this.#unlessAborted(services.status(this.#target, planned));
    const failed = entries.filter(({ kind, status }) => kind !== null && status !== "up" && status !== "starting");
    if (failed.length > 0)
      throw new Error(
        failed.map(({ name, note }) => `service ${name} did not start (${note ?? "no reason"})`).join("; "),
      );
  }

  /** Keeps what the services store, for the threads that start from the image. Gives the number of volumes. */
  async #keepServiceData(key: string): Promise<number> {
    let count = 0;
    const { tiers } = this.#options;
    const { plan, projectId } = this.#request;
    const { endpoint } = this.#target;
    for (const { name: service, image } of plan.services.run) {
      const container = serviceContainerName(this.#target.container, service);
      // The stop comes before the volume is kept, so that a database has written its data out. A
      // stopped container can still be inspected for its mounts.
      await this.#succeeded(`stopping ${service}`, ["stop", "-t", SERVICE_STOP_S, container]);
      const { Mounts } = containerSchema.parse(await new EngineApi(endpoint).find(`/containers/${container}/json`));
      // Bind mounts and unnamed ones are skipped. A service with two named volumes adds two to the
      // count.
      for (const mount of Mounts.filter(({ Type, Name }) => Type === "volume" && Name)) {
        count += 1;
        const data = { projectId, key, service, path: mount.Destination, image };
        const build = { buildId: this.#id, image: tiers.baseImage, signal: tiers.signal };
        await tiers.serviceData.keep(endpoint, { Type: mount.Type, Name: mount.Name }, data, build);
      }
    }
    return count;
  }

  /** Makes what the container wrote readable here, where it would belong to the root. */
  async #takeOwnership(): Promise<void> {
    // Without an owner to hand the files to, nothing is run.
    const owner = hostOwner();
    if (owner) await this.#checked("taking over the copy", 'chown -R "$1" /workspace', [], LONG, [owner]);
  }

  /** Runs a script that has to succeed on these paths, and gives what it wrote. */
  async #checked(
    what: string,
    text: string,
    paths: readonly string[] = [],
    options: DockerOptions = LONG,
    args: readonly string[] = [],
  ): Promise<string> {
    // Paths end in a NUL because a file name may contain a newline. `a` and `b c` become `a`, NUL,
    // `b c`, NUL, and no paths give empty input.
    const input = paths.map((path) => `${path}\0`).join("");
    const { code, stderr, stdout, truncated } = await this.#exec(text, args, { ...options, input });
    // Cut output counts as failure even after exit code 0, since callers parse it as complete.
    if (code === 0 && !truncated) return stdout;
    throw new Error(`${what} failed: ${stderr.trim().slice(-MAX_REASON) || `exit ${code}`}`);
  }

  #exec(text: string, args: readonly string[], options: DockerOptions): Promise<DockerResult> {
    // The second `bash` fills `$0`, so `args` start at `$1`. `-i` keeps standard input open for
    // the paths.
    return this.#docker(["exec", "-i", this.#target.container, "bash", "-c", text, "bash", ...args], options);
  }

  /**
   * For Docker commands whose output nobody needs; scripts inside the container go through
   * `#checked`.
   */
  async #succeeded(what: string, args: readonly string[], options: DockerOptions = STEP): Promise<void> {
    const { code, stderr } = await this.#docker(args, options);
    if (code !== 0) throw new Error(`${what} failed: ${stderr.trim().slice(-MAX_REASON)}`);
  }

  #docker(args: readonly string[], options: DockerOptions): Promise<DockerResult> {
    const { docker, tiers } = this.#options;
    // `--host` is a global option and has to precede the subcommand. The bake's signal is the
    // default, and a caller's options come after it.
    return docker(["--host", this.#target.endpoint, ...args], { signal: tiers.signal, ...options });
  }

  /**
   * For waits outside `#docker`. An abort throws the signal's own reason, so the bake leaves
   * through the `finally` of `run`.
   */
  #unlessAborted<Result>(work: Promise<Result>): Promise<Result> {
    const { signal } = this.#options.tiers;
    return unlessAborted(work, signal, () => {
      throw signal.reason;
    });
  }

  #timed<Result>(step: string, work: () => Promise<Result>): Promise<Result> {
    return timed(this.#options.log, `bake.${step}`, work);
  }

  /**
   * `step` is left off altogether when there is none, instead of being sent as undefined.
   */
  #report(label: string, step?: TierProgress["step"]): void {
    const { projectId } = this.#request;
    this.#options.tiers.report({ projectId, tier: "L2", state: "building", label, ...(step && { step }) });
  }
}

/**
 * Four paths `a` to `d` give `a, b, c, …`; three are shown without the dots.
 */
function shown(paths: readonly string[]): string {
  return paths.slice(0, SHOWN_PATHS).join(", ") + (paths.length > SHOWN_PATHS ? ", …" : "");
}

function foldersOf(repos: readonly PlannedRepo[]): string {
  return repos.map(({ dir }) => repoKey(dir)).join(", ");
}

/**
 * Empty when no repository has a folder, so the message just says "the repo setup". One with a
 * folder is enough to have all of them named.
 */
function ofFolders(repos: readonly PlannedRepo[]): string {
  return repos.some(({ dir }) => dir !== null) ? ` of ${foldersOf(repos)}` : "";
}
