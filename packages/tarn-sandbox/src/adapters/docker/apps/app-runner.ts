/*
 * Carries out requests about a container's units by running shell scripts there with `docker
 * exec`, and turns exit codes and output into results or an AppRunnerError. Names are checked
 * before anything runs. `exec` prepares the user and builds the call, and `#perform` wraps it for
 * scripts whose failure has to be logged and told. Launches, stops and other changes go through a
 * queue keyed by container, while readings and lone setups bypass it. The host remembers just that
 * queue and which containers had their user prepared.
 */
import { randomUUID } from "node:crypto";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { COMMAND_VARIABLE } from "#shared/sandbox/command-label.ts";
import { repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import { appWorkdir, repoKey } from "../../../definition/plan/workspace-places.ts";
import { kindOf } from "../../../failure-text.ts";
import type { AppUnits } from "../../../sandboxes/dependencies.ts";
import { DOCKER_DISK_FULL, saysDiskFull } from "../docker-program.ts";
import type { ContainerTarget, DockerOptions, DockerResult, DockerRunner } from "../runner.ts";
import type { AppsState, CarriedUnit, LaunchUnit, SetupStep } from "./app-records.ts";
import { AppRunnerError } from "./app-records.ts";
import type { AppUser } from "./app-user.ts";
import { runningAs } from "./app-user.ts";
import { isPort, parseAppsState } from "./apps-state.ts";
import { checkLaunch, checkNames, checkRepoDir, envHandoff, launchArguments } from "./launch-unit.ts";
import {
  APP_CARRY_SCRIPT,
  APP_CLEAR_SETUP_SCRIPT,
  APP_END_OTHERS_SCRIPT,
  APP_LAUNCH_SCRIPT,
  APP_LOGS_SCRIPT,
  APP_SETUP_TARGET_SCRIPT,
  APP_SETUP_TARGET_STOP_SCRIPT,
  APP_STATUS_SCRIPT,
  APP_STOP_SCRIPT,
  PREPARE_USER_SCRIPT,
} from "./scripts.ts";
import { setupKey } from "./setup-key.ts";
import { instrumentCommands } from "./setup-log.ts";

/**
 * Holds for scripts that name no time of their own, such as those of `clearSetup` and `carry`.
 */
const EXEC_MS = 20_000;
const CHANGE_MS = 30_000;
const PREPARE_USER_MS = 10 * 60_000;
const OUTPUT_BYTES = 64 * 1_024;
const READING = { timeoutMs: 15_000, maxBytes: 256 * 1_024 };
const MAX_LINES = 500;
/**
 * Counted in characters and applied by `logs` alone; `logTail` returns its lines uncut.
 */
const MAX_LINE = 2_000;

const SETUP_TARGET_TIMEOUT_MS = 20 * 60_000;
/** What a container has to end an overlong setup by itself before its Docker command is given up. */
const SETUP_TARGET_HOST_GRACE_MS = 60_000;

/**
 * The launch script's answer for a unit that already lives. `launch` passes it as `fine`, so it is
 * a result and not a failure.
 */
const LAUNCH_ALREADY_RUNNING = 4;
const NOT_RUNNING = "The workspace container is not running.";
/** Why a script declined, by its exit code. */
const LAUNCH_FAILURES: Readonly<Record<number, string>> = {
  10: "Could not prepare the app’s state folder in the workspace container.",
  11: "The workspace container has no private memory folder for the app’s environment, so the app was not started.",
  12: "Could not prepare the app’s environment hand-off in the workspace container.",
  13: "Could not hand the app its environment in the workspace container.",
  14: "The app’s supervisor did not start in the workspace container.",
  126: NOT_RUNNING,
};
/** Docker's exit code alone does not tell. */
const SAYS_STOPPED = /^Error.*(?:is not running|No such container)/im;

type AppRunnerOptions = {
  docker: DockerRunner;
  log?(line: string): void;
  /** How long a setup may take that runs by itself. */
  setupTimeoutMs?: number;
  /** Whom a container's units run as, where that is not its own user. */
  runAs?(target: ContainerTarget): AppUser | null | undefined;
};

type ExecOptions = Pick<DockerOptions, "input" | "timeoutMs" | "maxBytes"> & {
  /** As "NAME=value". */
  env?: readonly string[];
  /** It starts something of the person's. */
  asUser?: boolean;
};

/** What the log and the person are told that a script could not do. */
type Purpose = { logged: string; told: string };

/** Starts, stops and reads the units of workspace containers. Whatever is known of them is kept in their container. */
export class AppRunner implements AppUnits {
  readonly #options: AppRunnerOptions;
  /**
   * Keyed by container, so changes to one container do not overlap while those to different
   * containers need not wait for each other.
   */
  readonly #changes = new KeyedQueue();
  /** The containers that know their user. */
  readonly #prepared = new Map<string, Promise<void>>();

  constructor(options: AppRunnerOptions) {
    this.#options = options;
  }

  /** Runs a script in the container, whose exit code is an answer. */
  async exec(
    target: ContainerTarget,
    script: string,
    args: readonly string[],
    { env = [], asUser = false, ...options }: ExecOptions = {},
  ): Promise<DockerResult> {
    const user = this.#options.runAs?.(target);
    // Comes before the command that relies on the user. If the call itself fails, this throws and
    // the script is not run.
    if (user) await this.#prepareUser(target, user, asUser);
    // `-i` is added only with input, because `docker exec` does not pass standard input on without
    // it. An empty string counts as input.
    const flags = [
      ...(options.input === undefined ? [] : ["-i"]),
      ...(user ? runningAs(user) : []),
      ...env.flatMap((item) => ["-e", item]),
    ];
    // The "sh" after the script becomes `$0`, so the arguments begin at `$1`. They travel as
    // separate words and are not pasted into the script, so they need no quoting.
    return this.#docker(target, flags, [script, "sh", ...args], options);
  }

  #docker(
    { container, endpoint }: ContainerTarget,
    flags: readonly string[],
    script: readonly string[],
    options: DockerOptions,
  ): Promise<DockerResult> {
    // Flags have to stand before the container's name; whatever follows it belongs to the command
    // inside.
    const command = ["--host", endpoint, "exec", ...flags, container, "sh", "-c", ...script];
    // The caller's options come last and replace the defaults. A key that is present but undefined
    // would replace them too.
    return this.#options.docker(command, { timeoutMs: EXEC_MS, maxBytes: OUTPUT_BYTES, ...options });
  }

  /** Once for a container, and before whatever starts there: what was made meanwhile may be somebody else's. */
  #prepareUser(target: ContainerTarget, { uid, gid, home, name }: AppUser, isStart: boolean): Promise<void> {
    const { container } = target;
    const known = this.#prepared.get(container);
    // Readings and stops reuse an earlier preparation, even one still under way. A start prepares
    // again.
    if (known && !isStart) return known;
    const script = [PREPARE_USER_SCRIPT, "sh", String(uid), String(gid), home, name];
    // Runs as root whatever the container's own user is. A script that fails is logged and the
    // promise still resolves, so the command that needed the user goes ahead.
    const prepared = this.#docker(target, ["--user", "0"], script, { timeoutMs: PREPARE_USER_MS }).then((result) => {
      if (result.code === 0) return;
      const reason = result.stderr.trim().slice(-200);
      this.#options.log?.(`Could not prepare the user in ${container} (exit ${result.code}): ${reason}`);
    });
    // Stored before it settles, so that calls arriving meanwhile share it.
    this.#prepared.set(container, prepared);
    // A rejected preparation is forgotten and the next call tries again. The caller still gets the
    // rejection, as `prepared` itself is returned.
    prepared.catch(() => this.#prepared.delete(container));
    return prepared;
  }

  /** Runs a script that has to do its work, or at least to end with a code that is fine. */
  async #perform(
    target: ContainerTarget,
    script: string,
    args: readonly string[],
    { logged, told, fine, ...options }: ExecOptions & Purpose & { fine?: number },
  ): Promise<DockerResult> {
    const tell = (how: string) => this.#options.log?.(`Could not ${logged} ${target.container} (${how}).`);
    let result: DockerResult;
    try {
      result = await this.exec(target, script, args, options);
    } catch (error) {
      // The log gets the kind of error and the person a fixed sentence, so the error's own text
      // goes to neither.
      tell(kindOf(error));
      throw new AppRunnerError(`Could not reach the workspace container to ${told}.`);
    }
    const { code, stderr } = result;
    // Without `fine` the second comparison is with undefined and cannot hold, so 0 is then the one
    // good code.
    if (code === 0 || code === fine) return result;
    tell(`exit ${code}`);
    // Docker's text is tested before the table, as its exit code may be one that says nothing. The
    // table applies to every script run from here: exit 10 becomes the sentence about the state
    // folder, and a code it does not list gets the general one.
    if (SAYS_STOPPED.test(stderr)) throw new AppRunnerError(NOT_RUNNING);
    if (saysDiskFull(stderr)) throw new AppRunnerError(DOCKER_DISK_FULL);
    throw new AppRunnerError(LAUNCH_FAILURES[code] ?? `Could not ${told} in the workspace container.`);
  }

  async launch(target: ContainerTarget, unit: LaunchUnit): Promise<"started" | "running"> {
    // Checked outside the queue, so a bad unit is refused at once and does not wait for other
    // changes.
    checkLaunch(unit);
    return this.#changes.run(target.container, async () => {
      // The environment goes in through standard input, which keeps its values out of the
      // command's arguments.
      const { code } = await this.#perform(target, APP_LAUNCH_SCRIPT, launchArguments(unit), {
        logged: `start app ${unit.name} in`,
        told: "start the app",
        fine: LAUNCH_ALREADY_RUNNING,
        input: envHandoff(unit),
        timeoutMs: CHANGE_MS,
        asUser: true,
      });
      return code === LAUNCH_ALREADY_RUNNING ? "running" : "started";
    });
  }

  /**
   * Forgets that setups are done, so that later launches run them again. The flag for the
   * repository's own setup precedes the names, so it is passed even when it is "0".
   */
  async clearSetup(target: ContainerTarget, units: readonly string[], repo: boolean): Promise<void> {
    checkNames(units);
    const purpose = { logged: "have setups run again in", told: "have its setups run again" };
    await this.#changes.run(target.container, () =>
      this.#perform(target, APP_CLEAR_SETUP_SCRIPT, [repo ? "1" : "0", ...units], purpose),
    );
  }

  /**
   * The setup's exit code is the answer, also when it is not 0. It throws when the names are
   * refused, the container is stopped or the command does not come back. It does not enter the
   * queue, so a setup of many minutes holds up no launch or stop.
   */
  async runSetup(target: ContainerTarget, step: SetupStep): Promise<number> {
    const { kind, commands, repoDir = null } = step;
    checkRepoDir(repoDir);
    // A repository's setup takes its name from the folder, and `step.unit` is ignored, so it may
    // be empty.
    const unit = kind === "repo" ? repoSetupUnit(repoDir) : step.unit;
    checkNames([unit]);
    // No commands count as a success, without a call to the container.
    if (commands.length === 0) return 0;
    const { setupTimeoutMs = SETUP_TARGET_TIMEOUT_MS } = this.#options;
    // For a repository the key is made with the folder of the repository and not with
    // `step.workdir`.
    const key = setupKey(kind, commands, kind === "repo" ? appWorkdir(repoDir) : step.workdir);
    // Whole seconds, rounded up and at least one: 100 ms become 1 and 90,500 ms become 91.
    const seconds = String(Math.max(1, Math.ceil(setupTimeoutMs / 1_000)));
    const args = [kind, unit, step.workdir, key, instrumentCommands(commands), seconds, repoKey(repoDir)];
    // Goes into the setup's environment and later to the stop script, so that this one run can be
    // told from others of the same unit.
    const tag = randomUUID();
    let result: DockerResult;
    try {
      result = await this.exec(target, APP_SETUP_TARGET_SCRIPT, args, {
        input: step.envScript,
        // It ends with the run that asked for it.
        env: [`TARN_SETUP_TARGET=${tag}`, `${COMMAND_VARIABLE}=1`],
        timeoutMs: setupTimeoutMs + SETUP_TARGET_HOST_GRACE_MS,
        asUser: true,
      });
    } catch (error) {
      this.#options.log?.(`Could not run setup in ${target.container} (${kindOf(error)}).`);
      // Awaited before the error is thrown, so the caller does not go on while the setup is still
      // being ended.
      await this.#endSetup(target, tag);
      throw new AppRunnerError("Could not run the setup in the workspace container in time.");
    }
    // Only Docker's text decides here. An exit code such as 126 could be the setup's own and is
    // returned as it is.
    if (SAYS_STOPPED.test(result.stderr)) throw new AppRunnerError(NOT_RUNNING);
    return result.code;
  }

  /** A setup outlives the Docker command that ran it. */
  async #endSetup(target: ContainerTarget, tag: string): Promise<void> {
    const purpose = { logged: "end a setup in", told: "end the setup" };
    // What failed is in the log, and the caller fails anyway.
    await this.#perform(target, APP_SETUP_TARGET_STOP_SCRIPT, [tag], { ...purpose, timeoutMs: CHANGE_MS }).catch(
      () => {},
    );
  }

  async stop(target: ContainerTarget, names: readonly string[], ports: readonly number[]): Promise<void> {
    checkNames(names);
    if (names.length === 0) return;
    // The count goes first, so that the script can tell ports from names. Ports 4100, 4200, 4200
    // and 0 with the unit "web" become "2", "4100", "4200", "web".
    const declared = [...new Set(ports.filter(isPort))].map(String);
    const purpose = { logged: "stop apps in", told: "stop the app" };
    await this.#changes.run(target.container, () =>
      this.#perform(target, APP_STOP_SCRIPT, [String(declared.length), ...declared, ...names], {
        ...purpose,
        timeoutMs: CHANGE_MS,
      }),
    );
  }

  /**
   * Unlike `stop`, it has no way out for an empty list: nothing declared means that all units end.
   */
  async endOthers(target: ContainerTarget, declared: readonly string[]): Promise<void> {
    checkNames(declared);
    const purpose = { logged: "end undeclared apps in", told: "end apps that are no longer declared" };
    await this.#changes.run(target.container, () =>
      this.#perform(target, APP_END_OTHERS_SCRIPT, declared, { ...purpose, timeoutMs: CHANGE_MS }),
    );
  }

  async carry(target: ContainerTarget, units: readonly CarriedUnit[]): Promise<void> {
    checkNames(units.map(({ name }) => name));
    // The whole list is one entry in the queue, so no launch comes between two units. The first
    // failure ends the loop, and the units before it stay carried.
    await this.#changes.run(target.container, async () => {
      for (const { name, stopped, exitCodes, startedAt } of units) {
        // Keeps whole numbers from 0 to 255, so 0, 143, -1 becomes "0,143". An empty list is sent
        // as "-", so that the argument is not lost, and so is an unknown start.
        const codes = exitCodes.filter((code) => Number.isInteger(code) && code >= 0 && code <= 255).join(",");
        const args = [name, stopped ? "1" : "0", codes || "-", startedAt === null ? "-" : String(startedAt)];
        const purpose = { logged: `carry app ${name} into`, told: "keep an app’s state" };
        await this.#perform(target, APP_CARRY_SCRIPT, args, purpose);
      }
    });
  }

  /**
   * Not queued, so it may see a launch or a stop halfway through.
   */
  async inspect(target: ContainerTarget, names: readonly string[]): Promise<AppsState> {
    checkNames(names);
    const purpose = { logged: "read app status in", told: "read the apps’ status" };
    const { stdout } = await this.#perform(target, APP_STATUS_SCRIPT, names, { ...purpose, ...READING });
    return parseAppsState(stdout);
  }

  async logTail(target: ContainerTarget, name: string, kind: "app" | "setup", lines: number): Promise<string> {
    checkNames([name]);
    // A repository's setup is logged beside its mark, which all units of the repository share.
    const [folder, file] = kind === "app" ? [name, "log"] : [name.replace(/^\.repo-setup/, ".repo"), "setup-log"];
    // Calls `exec` directly, so an error of the call reaches the caller as it is, and only a bad
    // exit code becomes an AppRunnerError. For a setup, ".repo-setup@api" reads from the folder
    // ".repo@api".
    const { code, stdout } = await this.exec(target, APP_LOGS_SCRIPT, [folder, file, lineCount(lines)], READING);
    if (code !== 0) throw new AppRunnerError("Could not read this log in the workspace container.");
    return stdout;
  }

  async logs(target: ContainerTarget, name: string, lines: number): Promise<string[]> {
    checkNames([name]);
    let result: DockerResult;
    try {
      result = await this.exec(target, APP_LOGS_SCRIPT, [name, "log", lineCount(lines)], READING);
    } catch (error) {
      this.#options.log?.(`Could not read app ${name}'s log in ${target.container} (${kindOf(error)}).`);
      throw new AppRunnerError("Could not reach the workspace container to read the app’s log.");
    }
    // A script that fails gives an empty list here, where `logTail` throws. One final newline is
    // dropped, or splitting would add an empty last line; blank lines before it are kept.
    const text = result.code === 0 ? result.stdout.replace(/\n$/, "") : "";
    return text === "" ? [] : text.split("\n").map((line) => line.slice(0, MAX_LINE));
  }
}

/**
 * Between 1 and 500, as text for the script: 0 becomes 1, 2.7 becomes 2 and 9,999 becomes 500. NaN
 * and the infinities give 500.
 */
function lineCount(lines: number): string {
  return String(Number.isFinite(lines) ? Math.min(Math.max(Math.floor(lines), 1), MAX_LINES) : MAX_LINES);
}
