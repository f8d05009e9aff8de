import type { ContainerTarget, DockerRunner } from "../runner.ts";
import type { UnitState } from "./app-records.ts";
import { checkNames } from "./launch-unit.ts";

const APPS_FOLDER = "/run/tarn/apps";
const LIMITS = { timeoutMs: 15_000, maxBytes: 4 * 1_024 * 1_024 };
/** Of the head of an archive's entry, in which this character tells what it is: "0" is a file. */
const HEAD = 512;
const KIND = 156;

/** Reads what the units of a container left in it that does not run, so that a crash can still be looked into. */
export class SleepingUnits {
  readonly #docker: DockerRunner;

  constructor(docker: DockerRunner) {
    this.#docker = docker;
  }

  /** How the named units had ended, but for those that ended with their container. */
  async ended(target: ContainerTarget, names: readonly string[]): Promise<Map<string, UnitState>> {
    checkNames(names);
    const units = names.map(async (name): Promise<[string, UnitState][]> => {
      const [exits, stopped] = await Promise.all(["exit", "stopped"].map((file) => this.#read(target, name, file)));
      const exitCodes = (exits ?? "").split("\n").flatMap((code) => (/^\d+$/.test(code) ? Number(code) : []));
      if (exitCodes.length === 0 || stopped !== null) return [];
      const unit = { name, known: true, alive: false, startedAt: null, stopped: false, setupDone: false };
      return [[name, { ...unit, phase: "startup", exitCodes }]];
    });
    return new Map((await Promise.all(units)).flat());
  }

  /** The end of an app's log, or of a setup's. */
  async log(target: ContainerTarget, name: string, kind: "app" | "setup", lines: number): Promise<string> {
    checkNames([name]);
    const [folder, file] = kind === "app" ? [name, "log"] : [name.replace(/^\.repo-setup/, ".repo"), "setup-log"];
    const parts = await Promise.all([`${file}.1`, file].map((part) => this.#read(target, folder, part)));
    return parts.join("").trimEnd().split("\n").slice(-lines).join("\n");
  }

  /** Null when there is no such file. Docker gives it as an archive of that one entry. */
  async #read({ container, endpoint }: ContainerTarget, folder: string, file: string): Promise<string | null> {
    const path = `${container}:${APPS_FOLDER}/${folder}/${file}`;
    const { code, stdout } = await this.#docker(["--host", endpoint, "cp", path, "-"], LIMITS);
    // Another entry, such as a link, is none that a unit wrote.
    return code === 0 && stdout[KIND] === "0" ? stdout.slice(HEAD).replace(/\0+$/, "") : null;
  }
}
