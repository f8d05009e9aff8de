/*
 * Runs one Caddy process and steers it over HTTP through a Unix socket. A start first ends what an
 * earlier run left behind, then writes the boot file, spawns the process and polls the socket
 * until it answers; only then can a configuration be loaded. The boot file links one run to the
 * next, because it holds the path of the socket by which a leftover is found. All talk with Caddy
 * goes through askAdmin, whose failures mean "not there" while polling and are errors when
 * loading.
 */
import type { ChildProcess } from "node:child_process";
import { spawn } from "node:child_process";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { z } from "zod";
import { endWithThisProcess } from "#lib/runtime/process-keeper.ts";
import { sleep } from "#shared/waiting.ts";
import { ADMIN_ORIGIN, bootConfig } from "./caddy-config.ts";

/**
 * Together with POLL_MS this gives about five seconds of waiting, 100 times 50 ms, plus the time
 * that the requests themselves take. Both the start and the end of a leftover are waited for in
 * this way.
 */
const POLLS = 100;
const POLL_MS = 50;
const ADMIN_TIMEOUT_MS = 10_000;
const KILL_AFTER_MS = 2_000;
const MAX_FAILURE = 8_192;
/** A Mac takes no longer path for a socket. */
const MAX_SOCKET_PATH = 103;
/**
 * The name does two jobs: it starts the name of a temporary folder for the socket, and it tells
 * removeSocket that the folder may be deleted too.
 */
const SOCKET_FOLDER = "tarn-previews-";

export type CaddyOptions = {
  binary: string;
  /** The folder for everything that Caddy reads and writes. */
  folder: string;
  /** The person's environment, of which it gets next to nothing. */
  env: Readonly<Record<string, string | undefined>>;
};

/**
 * Only the part that stopLeftover needs is checked. The prefix must match what bootConfig writes,
 * or a leftover would go unnoticed.
 */
const bootFileSchema = z.object({ admin: z.object({ listen: z.string().startsWith("unix/") }) });

/** A run of Caddy that serves what it is given through a socket of its own, which nobody else can open. */
export class Caddy {
  readonly adminSocket: string;
  readonly #child: ChildProcess;
  /**
   * Resolves with the error of a failed spawn, or with null once the process has closed. It does
   * not reject, so stop() can await it in either case.
   */
  readonly #ended: Promise<unknown>;
  #isRunning = true;
  /**
   * Set before the process is told to end, so that an end which was asked for does not reach
   * onEnd.
   */
  #stopping = false;

  /** `onEnd` hears of an end that nobody asked for. */
  static async start(options: CaddyOptions, onEnd: () => void): Promise<Caddy> {
    const { folder } = options;
    const bootFile = join(folder, "boot.json");
    // Must come before the boot file is written: the old file is the only record of the socket
    // that a leftover listens at.
    await stopLeftover(bootFile);
    const socket = await socketPath(folder);
    await writeFile(bootFile, JSON.stringify(bootConfig(socket)), { mode: 0o600 });
    const caddy = new Caddy(options, bootFile, socket);
    try {
      await caddy.#becomesReady();
    } catch (error) {
      // A Caddy that started but did not become ready must not live on, nor leave its socket
      // behind. After a failed spawn this returns soon, since the end has already come.
      await caddy.stop();
      throw error;
    }
    // Attached only after Caddy is ready, so a failed start reaches the caller as the thrown error
    // alone and not through onEnd as well.
    void caddy.#ended.then(() => caddy.#stopping || onEnd());
    return caddy;
  }

  /**
   * Private because a new instance is not usable yet: start() has to write the boot file before,
   * and wait for the admin socket after.
   */
  private constructor({ binary, env, folder }: CaddyOptions, bootFile: string, adminSocket: string) {
    this.adminSocket = adminSocket;
    this.#child = spawn(binary, ["run", "--config", bootFile], {
      env: caddyEnvironment(env, folder),
      stdio: "ignore",
      detached: true,
    });
    // Whichever event comes first settles the promise. The flag is cleared in finally, on the
    // promise that others await, so whoever resumes after #ended already sees isRunning as false.
    this.#ended = new Promise((resolve) => {
      this.#child.once("error", resolve).once("close", () => resolve(null));
    }).finally(() => {
      this.#isRunning = false;
    });
    // A process that could not be spawned has no pid, and then there is nothing to watch.
    // Otherwise the function that endWithThisProcess returns is called once Caddy has ended.
    if (this.#child.pid !== undefined) void this.#ended.then(endWithThisProcess(this.#child.pid));
  }

  get isRunning(): boolean {
    return this.#isRunning;
  }

  /**
   * Hands over the whole configuration, which replaces the running one. Resolves only when Caddy
   * answers with 200; otherwise it throws with the start of Caddy's own message.
   */
  async load(config: unknown): Promise<void> {
    await askAdmin(this.adminSocket, "POST", "/load", JSON.stringify(config));
  }

  /**
   * Asks with SIGTERM first and forces the end with SIGKILL after two seconds. The socket is
   * removed only after the process has ended, as it may still be in use until then.
   */
  async stop(): Promise<void> {
    this.#stopping = true;
    this.#child.kill();
    const kill = setTimeout(() => this.#child.kill("SIGKILL"), KILL_AFTER_MS);
    await this.#ended;
    clearTimeout(kill);
    await removeSocket(this.adminSocket);
  }

  async #becomesReady(): Promise<void> {
    for (let poll = 0; poll < POLLS; poll++) {
      await sleep(POLL_MS);
      // Without this check a Caddy that ended at once would be polled to the last try. The error
      // of a failed spawn, such as ENOENT, is thrown as it is; null means that the process ran and
      // ended, which needs words of its own.
      if (!this.#isRunning) throw (await this.#ended) ?? new Error("Caddy stopped before its admin socket was ready.");
      if (await answers(this.adminSocket)) return;
    }
    throw new Error("Caddy did not start its private admin socket.");
  }
}

/**
 * XDG_DATA_HOME and XDG_CONFIG_HOME keep Caddy's files within the given folder and not in the
 * person's home. Any other variable that Caddy should see must be added here.
 */
function caddyEnvironment({ PATH, HOME }: CaddyOptions["env"], folder: string): NodeJS.ProcessEnv {
  return { PATH, HOME, XDG_DATA_HOME: join(folder, "data"), XDG_CONFIG_HOME: join(folder, "config") };
}

async function socketPath(folder: string): Promise<string> {
  const path = join(folder, "admin.sock");
  // The limit counts bytes, so a folder with accented letters reaches it sooner. "/admin.sock"
  // takes 11 of them: a folder path of 92 bytes comes to 103 and still fits, while one of 93 moves
  // the socket to a new temporary folder.
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH) return path;
  return join(await mkdtemp(join(tmpdir(), SOCKET_FOLDER)), "admin.sock");
}

async function removeSocket(path: string): Promise<void> {
  await rm(path, { force: true });
  const folder = dirname(path);
  // The check of the name matters: without a temporary folder the parent is Caddy's own folder,
  // and deleting that would take its data and the boot file along.
  if (basename(folder).startsWith(SOCKET_FOLDER)) await rm(folder, { recursive: true, force: true });
}

/** Ends the Caddy of a controller that was killed: it would keep the port, and previews had to move to another. */
async function stopLeftover(bootFile: string): Promise<void> {
  // A missing file and one that is no JSON both become null, which the schema then refuses, so a
  // first run simply finds no leftover.
  const found = await readFile(bootFile, "utf8")
    .then(JSON.parse)
    .catch(() => null);
  // For "unix//tmp/x/admin.sock" this cuts the first five characters and leaves
  // "/tmp/x/admin.sock".
  const socket = bootFileSchema.safeParse(found).data?.admin.listen.slice("unix/".length);
  if (!socket) return;
  if (await answers(socket)) {
    await askAdmin(socket, "POST", "/stop").catch(() => {}); // It may end before it has answered.
    // The request to stop may return before the port is free, so this waits until the socket falls
    // silent, though not for longer than the polls allow.
    for (let poll = 0; poll < POLLS && (await answers(socket)); poll++) await sleep(POLL_MS);
  }
  // Also done when nobody answered: a Caddy that was killed leaves its socket file, and perhaps a
  // temporary folder, behind.
  await removeSocket(socket);
}

/**
 * Every failure counts as no, be it a missing socket, a refused connection, a timeout or a status
 * other than 200.
 */
function answers(socket: string): Promise<boolean> {
  return askAdmin(socket, "GET", "/config/").then(
    () => true,
    () => false,
  );
}

async function askAdmin(socketPath: string, method: string, path: string, body?: string): Promise<void> {
  // The host has to be the one that bootConfig lists under origins, because Caddy's admin endpoint
  // compares them. A Unix socket gives no host name of its own.
  const headers = { host: ADMIN_ORIGIN, "content-type": "application/json" };
  const asked = request({ socketPath, method, path, headers, agent: false, timeout: ADMIN_TIMEOUT_MS });
  // Node only reports the timeout and lets the request go on; destroying it is what makes the wait
  // below fail.
  asked.once("timeout", () => asked.destroy(new Error("Caddy admin request timed out.")));
  // Both listeners are in place before the request is sent. The one for errors stays on, since an
  // error after the response has begun would otherwise have no listener and end the whole process.
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    asked.once("response", resolve).on("error", reject);
  });
  asked.end(body);
  const answer = await answered;
  // The body is read to its end whatever the status, as it holds the reason when Caddy refuses.
  const said = await text(answer);
  if (answer.statusCode !== 200) throw new Error(`Caddy configuration failed: ${said.slice(0, MAX_FAILURE)}`);
}
