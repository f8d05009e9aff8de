import type { ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import { resolve } from "node:path/posix";
import { Readable } from "node:stream";
import { COMMAND_LABEL, COMMAND_PREFIX, COMMAND_VARIABLE, commandOf } from "#shared/sandbox/command-label.ts";
import { unlessAborted } from "#shared/waiting.ts";
import type { Environment } from "../account-environment.ts";
import type { CommandEnd, CommandOptions, Place, PlaceFile } from "./place.ts";
import { runProcess } from "./place-process.ts";
import { MOST_FILE_BYTES, refusals, WRITE_SCRIPT, writeArguments } from "./place-refusals.ts";

const WORKSPACE = "/workspace";
/** Of what takes a moment, unless the engine of the containers hangs. */
const SHORT_TIMEOUT_MS = 60_000;

/** What Docker's program writes when a command could not begin. Commands tell of containers and daemons as well. */
const NOT_BEGUN =
  /^(docker: )?(Error( response from daemon)?: .*(No such container|is not running|is paused|is restarting)|Cannot connect to the Docker daemon|failed to connect to the docker API)/m;
/** How a command ends whose container or engine ended. The first is the engine's own failure, the last has no reason. */
const CUT_OFF: readonly (number | null)[] = [125, 137, 255];

/**
 * Runs the command of the second argument in the folder of the first one. Docker starts this shell in a session of its
 * own, and what the command left running in it ends with it.
 */
const RUN_SCRIPT = `cd "$1" || exit 126
export ${COMMAND_VARIABLE}=1
if command -v bash >/dev/null; then bash -lc "$2"; else sh -lc "$2"; fi
code=$?
for stat in /proc/[0-9]*/stat; do
  read -r line <"$stat" || continue
  pid=\${line%% *}
  set -- \${line##*) }
  [ "$4" != $$ ] || [ "$pid" = $$ ] || kill -KILL "$pid"
done 2>/dev/null
exit $code`;

/** Ends the shell `leader`, its session, and all that was started from there, except for `self`. */
const END_TREE = `found=" $leader "
before=
until [ "$found" = "$before" ]; do
  before=$found
  for stat in /proc/[0-9]*/stat; do
    read -r line <"$stat" || continue
    pid=\${line%% *}
    [ "$pid" != "$self" ] || continue
    set -- \${line##*) }
    case $found in *" $pid "*) ;; *" $2 "* | *" $4 "*) found="$found$pid " ;; esac
  done
done 2>/dev/null
kill -KILL $found`;

/** Runs a command without input. The script's own input ends only with the engine, and the command then ends too. */
const GUARDED_SCRIPT = `exec 3<&0 </dev/null
{
  read -r _ <&3
  read -r self _ </proc/self/stat
  leader=$$
  ${END_TREE}
} >/dev/null 2>&1 &
exec 3<&-
${RUN_SCRIPT}`;

/** Ends the command whose shell was given the name that comes in. The shell's guard has that name too. */
const STOP_SCRIPT = `named=$(grep -lF -f - /proc/[0-9]*/cmdline 2>/dev/null | head -n 1)
[ -n "$named" ] && read -r line <"\${named%cmdline}stat" || exit 0
set -- \${line##*) }
leader=$4
self=
${END_TREE}`;

/** How the scripts below tell what is wrong with a path. */
const REFUSED: Record<number, (path: string) => string> = {
  40: refusals.outside,
  41: refusals.missing,
  42: refusals.folder,
  43: refusals.noFile,
  44: refusals.tooLarge,
  45: refusals.gitData,
};

const FIND = `path=$(readlink -m -- "$1")
case "$path/" in ${WORKSPACE}/*) ;; *) exit 40 ;; esac`;
const FIND_FILE = `${FIND}
[ ! -d "$path" ] || exit 42`;
const FIND_CHANGEABLE = `${FIND_FILE}
[ ! -e "$path" ] || [ -f "$path" ] || exit 43
case "$path/" in */.[Gg][Ii][Tt]/*) exit 45 ;; esac`;

const SCRIPTS = {
  resolve: `${FIND}
printf %s "$path"`,
  stat: `${FIND}
[ -e "$path" ] || exit 41
[ -f "$path" ] || [ -d "$path" ] || exit 43
stat -c '%f %s %Y' -- "$path"`,
  read: `${FIND_FILE}
[ -e "$path" ] || exit 41
[ -f "$path" ] || exit 43
[ "$(stat -c %s -- "$path")" -le ${MOST_FILE_BYTES} ] || exit 44
cat <"$path"`,
  write: `${FIND_CHANGEABLE}
set -- "$path" "$2" "$3" "$4"
${WRITE_SCRIPT}`,
  remove: `${FIND_CHANGEABLE}
[ -e "$path" ] || exit 41
rm -f -- "$path"`,
};

/** The image of the container, and what says whose it is. */
type Snapshot = { image: string; labels: Record<string, string> };

export type ContainerPlaceOptions = {
  container: string;
  /** Of the Docker program. The commands get that of the container. */
  environment: Environment;
  /** Brings a container back that something outside has ended. By default it is only started. */
  revive?: (() => Promise<void>) | undefined;
};

/** The thread's container with its copy of the person's folder. */
export class ContainerPlace implements Place {
  readonly kind = "container";
  readonly folder = WORKSPACE;
  readonly startFolder = WORKSPACE;
  readonly #container: string;
  readonly #environment: Environment;
  readonly #revive: () => Promise<void>;
  #snapshot: Promise<Snapshot> | undefined;
  #reviving: Promise<void> | null = null;
  /** How often the container was brought back. */
  #revivals = 0;

  constructor({ container, environment, revive = () => this.#start() }: ContainerPlaceOptions) {
    this.#container = container;
    this.#environment = environment;
    this.#revive = revive;
  }

  async run(command: string, { cwd = WORKSPACE, readOnly, ...options }: CommandOptions = {}): Promise<CommandEnd> {
    const name = COMMAND_PREFIX + randomUUID();
    const folder = resolve(WORKSPACE, cwd);
    const named = [name, folder, command];
    if (!readOnly) {
      const exec = ["exec", "-i", this.#container, "sh", "-c"];
      const stop = () => this.#docker([...exec, STOP_SCRIPT], { stdin: name });
      const work = (watched: CommandOptions) =>
        watched.stdin === undefined
          ? this.#docker([...exec, GUARDED_SCRIPT, ...named], { ...watched, stdin: new Readable({ read() {} }) }, stop)
          : this.#docker([...exec, RUN_SCRIPT, ...named], watched, stop);
      return this.#inContainer(work, options, stop);
    }
    const stop = () => this.#docker(["rm", "-f", name]);
    const look = async (watched: CommandOptions) => {
      const { image, labels } = await this.#imageOfContainer();
      // So that somebody finds it when this process is killed.
      const owned = { ...labels, [COMMAND_LABEL]: commandOf(process.pid, Date.now()) };
      const labelled = Object.entries(owned).flatMap(([label, value]) => ["--label", `${label}=${value}`]);
      const closed = ["--network", "none", "--volumes-from", `${this.#container}:ro`, "--tmpfs", "/tmp:exec"];
      const run = ["run", "--rm", "--init", "-i", "--name", name, ...labelled, ...closed, "--entrypoint", "sh"];
      return this.#docker([...run, image, "-c", RUN_SCRIPT, ...named], watched, stop);
    };
    return this.#inContainer(look, options, stop);
  }

  async read(path: string): Promise<Uint8Array> {
    return this.#file("read", path);
  }

  async write(path: string, content: Uint8Array | string, mode?: number): Promise<void> {
    const bytes = Buffer.from(content as string);
    await this.#file("write", path, writeArguments(bytes, mode), bytes);
  }

  async remove(path: string): Promise<void> {
    await this.#file("remove", path);
  }

  async stat(path: string): Promise<PlaceFile | null> {
    const end = await this.#script("stat", path);
    if (end.exitCode === 41) return null;
    const [mode, size, modified] = textOf(this.#checked(end, path)).split(" ");
    const bits = Number.parseInt(mode!, 16);
    const isFolder = (bits & 0o170000) === 0o040000;
    return { kind: isFolder ? "folder" : "file", size: Number(size), mode: bits, modifiedMs: Number(modified) * 1_000 };
  }

  async resolve(path: string): Promise<string> {
    return textOf(await this.#file("resolve", path));
  }

  async #file(
    script: keyof typeof SCRIPTS,
    path: string,
    args: string[] = [],
    stdin?: Uint8Array,
  ): Promise<Uint8Array> {
    return this.#checked(await this.#script(script, path, args, stdin), path);
  }

  #script(
    script: keyof typeof SCRIPTS,
    path: string,
    args: string[] = [],
    stdin: Uint8Array = new Uint8Array(),
  ): Promise<CommandEnd> {
    const command = ["sh", "-c", SCRIPTS[script], "sh", resolve(WORKSPACE, path), ...args];
    const exec = (watched: CommandOptions) => this.#docker(["exec", "-i", this.#container, ...command], watched);
    return this.#inContainer(exec, { stdin });
  }

  #checked({ exitCode, stdout, stderr }: CommandEnd, path: string): Uint8Array {
    if (exitCode === 0) return stdout;
    throw new Error(REFUSED[exitCode!]?.(path) ?? refusals.failed(path, textOf(stderr).trim()));
  }

  /** The image that the container was made from, for others that see the workspace as it is now. */
  async #imageOfContainer(): Promise<Snapshot> {
    this.#snapshot ??= this.#findSnapshot().catch((error) => {
      this.#snapshot = undefined; // Docker may answer the next command.
      throw error;
    });
    return this.#snapshot;
  }

  async #findSnapshot(): Promise<Snapshot> {
    const format = "{{.Image}}\n{{json .Config.Labels}}{{range .Mounts}}\n{{.Destination}}{{end}}";
    const inspect = () => this.#docker(["inspect", "-f", format, this.#container]);
    let { exitCode, stdout } = await inspect();
    if (exitCode !== 0) {
      await this.#bringBack();
      ({ stdout } = await inspect());
    }
    const [image, labels, ...mounts] = textOf(stdout).trim().split("\n");
    if (!image || !labels || !mounts.includes(WORKSPACE)) throw new Error(refusals.noShell);
    return { image, labels: JSON.parse(labels) ?? {} };
  }

  /**
   * Has a command run, for which the container is brought back when something outside has ended it. Without `stop` it
   * may run again when it was cut off.
   */
  async #inContainer(
    run: (options: CommandOptions) => Promise<CommandEnd>,
    options: CommandOptions,
    stop?: () => Promise<unknown>,
  ): Promise<CommandEnd> {
    const { onOutput, signal, stdin } = options;
    let refusal = "";
    const watched: CommandOptions = onOutput
      ? {
          ...options,
          onOutput(text, stream) {
            // Nobody needs to read it when the command runs after all.
            if (stream === "stderr" && NOT_BEGUN.test(text)) refusal += text;
            else onOutput(text, stream);
          },
        }
      : options;
    const untilRevived = (revival: Promise<void>) =>
      signal ? unlessAborted(revival, signal, () => signal.throwIfAborted()) : revival;
    // So whatever ends while the container is brought back was at work when it ended.
    if (this.#reviving) await untilRevived(this.#reviving);
    const revivals = this.#revivals;
    const end = await run(watched);
    const isRefused = refusal !== "" || NOT_BEGUN.test(textOf(end.stderr));
    const mayBeLost = Boolean(end.exitCode) && (isRefused || CUT_OFF.includes(end.exitCode));
    const isBack = () => revivals !== this.#revivals;
    // The command may have said so itself, or was killed alone, and must not run twice.
    const isLost = mayBeLost && (isBack() || this.#reviving !== null || !(await this.#isRunning()));
    if (!isLost) {
      if (refusal) onOutput!(refusal, "stderr");
      return end;
    }
    if (!isBack()) await untilRevived(this.#bringBack());
    if (!stop || (isRefused && !(stdin instanceof Readable))) return run(options);
    // A container can outlive its engine, and the command in it.
    await stop();
    throw new Error(refusals.cutOff);
  }

  async #isRunning(): Promise<boolean> {
    const { stdout } = await this.#docker(["inspect", "-f", "{{.State.Status}}", this.#container]);
    return textOf(stdout).trim() === "running";
  }

  #bringBack(): Promise<void> {
    this.#reviving ??= this.#revive()
      .then(() => {
        this.#revivals++;
        this.#snapshot = undefined; // It may be another container now.
      })
      .finally(() => {
        this.#reviving = null;
      });
    return this.#reviving;
  }

  async #start(): Promise<void> {
    const { exitCode, stderr } = await this.#docker(["start", this.#container]);
    if (exitCode !== 0) throw new Error(`The sandbox ended and could not be started again: ${textOf(stderr).trim()}`);
  }

  #docker(args: string[], options: CommandOptions = {}, stopRemote?: () => Promise<unknown>): Promise<CommandEnd> {
    const stop = async (child: ChildProcess) => {
      if (child.exitCode !== null || child.signalCode !== null) return;
      // Docker's own program ends without what it started.
      await stopRemote?.();
      child.kill("SIGKILL");
    };
    const limit = stopRemote ? {} : { timeoutMs: SHORT_TIMEOUT_MS };
    return runProcess({ program: "docker", args, env: this.#environment, stop }, { ...limit, ...options });
  }
}

function textOf(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString();
}
