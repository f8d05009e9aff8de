/*
 * Runs real database servers as child processes, each with a temporary folder and a free port on
 * the loopback address. The exported starters only describe the commands and the URL; `start`
 * carries them out, preparing the data folder where needed, spawning the server and asking until
 * it answers. The caller gets the URL and the function that stops the server and deletes its
 * folder.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { chown, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { sleep } from "#shared/waiting.ts";
import { freePort } from "./free-port.ts";
import { postgresPrograms } from "./machine.ts";
import { PATIENCE_MS } from "./patience.ts";

/** A new and empty server of a database. Whoever starts it ends it. */
export interface DatabaseServer {
  url: string;
  end: () => Promise<void>;
}

/**
 * Program and arguments stay apart and no shell reads them, so a password with blanks or quotes
 * needs no escaping.
 */
type Command = [program: string, ...args: string[]];

interface Engine {
  /** Lays out the data folder. */
  prepare?: Command;
  /**
   * Has to stay in the foreground, since `start` signals this very process and waits for its exit.
   */
  serve: Command;
  /** Succeeds once the server answers. */
  ask: Command;
  url: string;
}

/** These servers refuse to run as root, so they run as the user "nobody". */
const user = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : {};

export function startPostgres(): Promise<DatabaseServer> {
  const programs = postgresPrograms();
  const settings = ["listen_addresses=127.0.0.1", "fsync=off"].flatMap((setting) => ["-c", setting]);
  return start((folder, port) => ({
    prepare: [`${programs}/initdb`, "-D", `${folder}/data`, "-U", "app", "-A", "trust"],
    serve: [`${programs}/postgres`, "-D", `${folder}/data`, "-p", `${port}`, "-k", folder, ...settings],
    ask: [`${programs}/pg_isready`, "-h", "127.0.0.1", "-p", `${port}`],
    url: `postgres://app@127.0.0.1:${port}/postgres`,
  }));
}

/** With the user "root", who has no password, and the empty database "test". */
export function startMariaDb(): Promise<DatabaseServer> {
  // MariaDB's programs accept `--no-defaults` only as the first option; it keeps the machine's own
  // configuration out.
  return start((folder, port) => ({
    prepare: [
      "mariadb-install-db",
      "--no-defaults",
      `--datadir=${folder}/data`,
      "--auth-root-authentication-method=normal",
    ],
    serve: [
      "mariadbd",
      "--no-defaults",
      `--datadir=${folder}/data`,
      `--socket=${folder}/socket`,
      "--bind-address=127.0.0.1",
      `--port=${port}`,
    ],
    ask: ["mariadb-admin", "--no-defaults", "-h", "127.0.0.1", "-P", `${port}`, "-u", "root", "ping"],
    url: `mysql://root@127.0.0.1:${port}/test`,
  }));
}

export function startRedis(password: string): Promise<DatabaseServer> {
  // The programs get the password as it is, the URL gets it encoded: "a@b" becomes "a%40b".
  return start((folder, port) => ({
    serve: ["redis-server", "--bind", "127.0.0.1", "--port", `${port}`, "--dir", folder, "--requirepass", password],
    ask: ["redis-cli", "-e", "-p", `${port}`, "-a", password, "ping"],
    url: `redis://:${encodeURIComponent(password)}@127.0.0.1:${port}`,
  }));
}

async function start(engine: (folder: string, port: number) => Engine): Promise<DatabaseServer> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), "database-"));
  // `mkdtemp` opens the folder to its owner alone, so when run as root it must be handed to the
  // user that the server runs as.
  if (user.uid) await chown(folder, user.uid, user.gid);
  const { prepare, serve, ask, url } = engine(folder, await freePort());
  const options = { ...user, cwd: folder, env: { PATH: `${process.env["PATH"]}:/usr/sbin`, HOME: folder } };
  if (prepare) {
    const { status, stderr } = spawnSync(prepare[0], prepare.slice(1), { ...options, encoding: "utf8" });
    if (status !== 0) throw new Error(`${prepare[0]} failed: ${stderr}`);
  }
  const server = spawn(serve[0], serve.slice(1), { ...options, stdio: "ignore" });
  // Listened for from the start, so that an exit before `end` is called isn't missed and `end`
  // doesn't hang.
  const ended = once(server, "exit");
  const end = async () => {
    // At this one they all end at once and leave nothing behind, whoever is connected.
    server.kill("SIGQUIT");
    // The folder goes only after the exit, when the server no longer writes to it.
    await ended;
    await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
  };
  const patience = AbortSignal.timeout(PATIENCE_MS);
  while (spawnSync(ask[0], ask.slice(1), { ...options, stdio: "ignore" }).status !== 0) {
    // An early exit ends the wait at once, without using up the patience.
    if (server.exitCode !== null || patience.aborted) {
      await end();
      throw new Error(`${serve[0]} did not start.`);
    }
    await sleep(50);
  }
  return { url, end };
}
