import { createHash } from "node:crypto";
import { lstatSync, mkdirSync, rmSync } from "node:fs";
import { connect, createServer, type Server } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";
import { setTimeout as delay } from "node:timers/promises";

const ARRIVED = "ok";
/** An instance that quits holds its lock a while longer, and one that starts opens its socket a little later. */
const PATIENCE_MS = 20_000;

/**
 * The one process that may use a data folder. An empty database serves as the lock: the operating system frees it with
 * its holder, however that ends, so no start ever has to guess whether a socket that it finds is still in use.
 */
export class SingleInstance {
  readonly #socketPath: string;
  readonly #lock: DatabaseSync;
  #server: Server | null = null;

  constructor(dataDir: string) {
    const name = createHash("sha256").update(dataDir).digest("hex").slice(0, 24);
    const folder = ownFolder();
    this.#socketPath = join(folder, `${name}.sock`);
    this.#lock = new DatabaseSync(join(folder, `${name}.lock`), { timeout: 0 });
  }

  /** True when this process is the first. Else the first one has heard of the arguments. */
  async claim(argv: readonly string[], onSecond: (argv: string[]) => void): Promise<boolean> {
    const until = Date.now() + PATIENCE_MS;
    for (;;) {
      if (this.#take()) {
        await this.#listen(onSecond);
        return true;
      }
      if (await this.#handOver(argv)) {
        this.#lock.close();
        return false;
      }
      if (Date.now() > until) throw new Error("Another Tarnwick uses this data folder and does not answer.");
      await delay(50);
    }
  }

  release(): void {
    if (!this.#server) return;
    this.#server.close();
    this.#server = null;
    rmSync(this.#socketPath, { force: true });
    this.#lock.close();
  }

  #take(): boolean {
    try {
      this.#lock.exec("BEGIN EXCLUSIVE");
      return true;
    } catch (error) {
      if ((error as { errcode?: number }).errcode === 5) return false;
      throw error;
    }
  }

  async #listen(onSecond: (argv: string[]) => void): Promise<void> {
    // Only the holder of the lock listens here, so a socket in the way is one that a dead instance left.
    rmSync(this.#socketPath, { force: true });
    const server = createServer({ allowHalfOpen: true }, async (socket) => {
      socket.on("error", () => {});
      const argv = JSON.parse(await text(socket)) as string[];
      socket.end(ARRIVED);
      onSecond(argv);
    });
    this.#server = server;
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(this.#socketPath, resolve);
    });
  }

  async #handOver(argv: readonly string[]): Promise<boolean> {
    const socket = connect(this.#socketPath);
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.end(JSON.stringify(argv));
    // No socket yet, or no more: the lock tells which.
    return (await text(socket).catch(() => "")) === ARRIVED;
  }
}

/** A folder that no other user of this machine can put a socket into. */
function ownFolder(): string {
  const { uid } = userInfo();
  const folder = join(tmpdir(), `tarnwick-${uid}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory() || (process.getuid && found.uid !== uid)) {
    throw new Error(`${folder} belongs to somebody else.`);
  }
  return folder;
}
