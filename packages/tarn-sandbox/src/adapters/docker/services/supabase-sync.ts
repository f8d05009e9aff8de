import { hash } from "node:crypto";
import { lstatSync } from "node:fs";
import { join, posix } from "node:path";
import type { ManagedService } from "../../../definition/apps-config.ts";
import type { EnvironmentPlan } from "../../../definition/plan/environment-plan.ts";
import type { RunService } from "../../../definition/plan/services-plan.ts";
import type { ManagedFiles } from "../../../definition/supabase/managed-files.ts";
import { reasonOf } from "../../../failure-text.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import type { DockerResult, DockerRunner } from "../runner.ts";
import { GENERATED_MARK } from "../runner-files/dotenv-files.ts";
import type { ServiceContainers } from "./service-containers.ts";
import type { ServiceTarget } from "./service-records.ts";

const WRITE_FILES = sandboxFile("definition/supabase/write-managed-files.py");
const READ_SOURCES = sandboxFile("definition/supabase/function-sources.py");
const TAKE_SOURCES = sandboxFile("adapters/docker/services/scripts/take-sources.sh");
const TAKE_SETTINGS = sandboxFile("adapters/docker/services/scripts/take-settings.sh");
const READ = 'cat "$1" 2>/dev/null || true';

/** Stands while dotenv files of the workspace hold variables of a preset. */
const BINDINGS_FILE = ".tarn/supabase-bindings.json";
/** What the gateway made when it started for the first time. */
const GATEWAY_CERTIFICATE = "/tmp/tarn-tls/cert.pem";
const CERTIFICATE_TRIES = 60;
const CERTIFICATE_POLL_MS = 1_000;

const SCRIPT_MS = 60_000;
/** An archive of function sources as text. */
const SOURCES_BYTES = 160 * 1_024 ** 2;
const MAX_DETAIL = 300;

type SupabaseSyncOptions = {
  docker: DockerRunner;
  containers: ServiceContainers;
  sleep(ms: number): Promise<void>;
  log(line: string): void;
};

type SyncTarget = ServiceTarget & { hostPath: string };

/** Keeps the files of a Supabase preset in the workspace, and what its services take from there, as the plan has them. */
export class SupabaseSync {
  readonly #options: SupabaseSyncOptions;

  constructor(options: SupabaseSyncOptions) {
    this.#options = options;
  }

  /** Changes only what differs, and never fails. */
  async prepare(
    target: SyncTarget,
    { managed, services, unknown }: Pick<EnvironmentPlan, "managed" | "services" | "unknown">,
  ): Promise<void> {
    const { containers, log } = this.#options;
    const attempt = async (work: () => Promise<void>) => {
      try {
        await work();
      } catch (error) {
        const reason = reasonOf(error, MAX_DETAIL);
        log(`Could not prepare the Supabase preset in the workspace container (${reason}).`);
      }
    };
    const isThere = (path: string) => lstatSync(join(target.hostPath, path), { throwIfNoEntry: false }) !== undefined;
    if (!managed && (unknown || !isThere(BINDINGS_FILE))) return;
    // What could not be read would be missing in the files, and services would start again without it.
    if (managed && unknown && managed.files.every(({ path }) => isThere(posix.relative("/workspace", path)))) return;
    const wanted = managed ?? { files: [], envFiles: [] };
    await attempt(() => this.#write(target, { ...wanted, generatedMark: GENERATED_MARK }));
    if (!managed) return;
    await attempt(async () => {
      const synced = services.run.filter((service) => service.managed);
      const states = await containers.states(target, synced);
      const running = synced.filter(({ name }) => states.get(name)!.running);
      await Promise.all(running.map((service) => attempt(() => this.#sync(target, service, managed))));
    });
  }

  async #sync(target: SyncTarget, { managed = {}, name }: RunService, { files }: ManagedFiles): Promise<void> {
    const { caTarget, envSource, envTarget } = managed;
    // From the plan, not from the workspace: there an agent may have put something else in its place.
    const settings = files.find(({ path }) => path === envSource)?.content;
    if (envTarget && settings !== undefined) await this.#take(target, name, { ...managed, envTarget }, settings);
    if (caTarget)
      await this.#write(target, { certificate: { path: caTarget, content: await this.#certificate(target, name) } });
  }

  /** Gives a service its settings and sources, and has it start with them. */
  async #take(
    target: SyncTarget,
    service: string,
    { envTarget, source, sourceTarget }: ManagedService & { envTarget: string },
    settings: string,
  ): Promise<void> {
    const { containers } = this.#options;
    // Written last, so that whatever was cut off is done again.
    const note = `${envTarget}.taken`;
    const taken = await this.#read(target, service, note);
    const sources = source ? await this.#sources(target, source, taken.split(" ")[1]) : null;
    const wanted = [settings && hash("sha256", settings), sources?.digest].join(" ").trimEnd();
    if (wanted === taken) return;
    const run = async (script: string, path: string, input: string) =>
      succeeded(
        "Copying to a Supabase service",
        await containers.run(target, service, script, { args: [path], input }),
      );
    await run(TAKE_SETTINGS, envTarget, settings);
    if (sources?.archive && sourceTarget) await run(TAKE_SOURCES, sourceTarget, sources.archive);
    await containers.serialize(target, () => containers.restart(target, service));
    await run(TAKE_SETTINGS, note, wanted);
  }

  /** A folder's files, unless they are those known by that digest. They never go through the files of this machine. */
  async #sources(target: SyncTarget, folder: string, known = ""): Promise<{ digest: string; archive: string }> {
    const found = await this.#python(target, READ_SOURCES, { args: [folder, known], maxBytes: SOURCES_BYTES });
    const [digest = "", archive = ""] = succeeded("Reading the Supabase functions", found).split("\n");
    return { digest, archive };
  }

  async #certificate(target: SyncTarget, service: string): Promise<string> {
    for (let attempt = 1; attempt <= CERTIFICATE_TRIES; attempt += 1) {
      const text = await this.#read(target, service, GATEWAY_CERTIFICATE);
      if (text.startsWith("-----BEGIN CERTIFICATE-----")) return text;
      await this.#options.sleep(CERTIFICATE_POLL_MS);
    }
    throw new Error("Supabase HTTPS certificate is unavailable");
  }

  async #read(target: SyncTarget, service: string, path: string): Promise<string> {
    return (await this.#options.containers.run(target, service, READ, { args: [path] })).stdout;
  }

  async #write(target: SyncTarget, files: object): Promise<void> {
    succeeded("Writing the Supabase files", await this.#python(target, WRITE_FILES, { input: JSON.stringify(files) }));
  }

  #python(
    { container, endpoint }: SyncTarget,
    script: string,
    { args = [], ...options }: { args?: string[]; input?: string; maxBytes?: number },
  ): Promise<DockerResult> {
    const command = ["--host", endpoint, "exec", "-i", container, "python3", "-c", script, ...args];
    return this.#options.docker(command, { timeoutMs: SCRIPT_MS, input: "", ...options });
  }
}

/** What a step wrote that had to succeed. */
function succeeded(step: string, { code, stderr, stdout, truncated }: DockerResult): string {
  if (code !== 0 || truncated) throw new Error(`${step} failed: ${stderr.trim().slice(-MAX_DETAIL)}`);
  return stdout;
}
