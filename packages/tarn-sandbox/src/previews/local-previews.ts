/*
 * Keeps one Caddy process and one bridge server running in front of the apps of this machine, and
 * tracks which preview targets they serve. Callers add and drop targets by key; each change runs
 * in a queue and ends in a sync, which starts Caddy if needed, settles the HTTPS port, writes a
 * state file for other programs and hands the routes to the bridge. Caddy's configuration holds
 * just the ports, the authority and the data folder, so a changed target touches the bridge alone.
 * When Caddy ends by itself, a timer runs the same sync again.
 */
import { mkdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "#lib/desktop-agent/replace-file.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { PreviewHttpsState } from "#shared/sandbox/preview-https.ts";
import { PREVIEW_HTTPS_STATE, PREVIEW_ROOT_CERT, previewHostname } from "#shared/sandbox/preview-https.ts";
import type { PreviewServer, PreviewTarget } from "../sandboxes/dependencies.ts";
import type { BridgeAsset } from "./bridge-tag.ts";
import type { CaddyOptions } from "./caddy.ts";
import { Caddy } from "./caddy.ts";
import { localCaddyConfig } from "./caddy-config.ts";
import type { PreviewAuthority } from "./certificate-authority.ts";
import { previewAuthority } from "./certificate-authority.ts";
import { PreviewBridge } from "./preview-bridge.ts";
import { choosePreviewPort, firstPreviewPort, portUnclaimed, unusedLoopbackPort } from "./preview-port.ts";

/** The setting that keeps the port, and with it the origins under which pages store their data. */
const PORT_SETTING = "preview.httpsPort";
const LOOPBACK_TARGET = /^127\.0\.0\.1:\d{1,5}$/;
const RESTART_MS = 1_000;

export type LocalPreviewsOptions = {
  /** Caddy's program. */
  binary: string;
  /** The controller's data folder. */
  dataDir: string;
  /** The person's environment. */
  env: Readonly<Record<string, string | undefined>>;
  settings: { get(key: string): unknown; set(key: string, value: unknown): void };
  log(line: string): void;
  /** The script that previewed pages get; null for none. */
  bridge: BridgeAsset | null;
  openssl?: string;
  defaultPort?: number;
};

/** Serves the previews of all sandboxes over HTTPS, each under a name of its own. */
export class LocalPreviews implements PreviewServer {
  readonly #options: LocalPreviewsOptions;
  readonly #folder: string;
  readonly #caddyOptions: CaddyOptions;
  readonly #bridge: PreviewBridge;
  readonly #targets = new Map<string, PreviewTarget>();
  readonly #queue = new KeyedQueue();
  #authority: PreviewAuthority | null = null;
  #caddy: Caddy | null = null;
  /** The run of Caddy that was told what to serve. */
  #serving: Caddy | null = null;
  /** The port and the targets that are served, as a text. */
  #served = "";
  #port = 0;
  /**
   * The first port tried since this object was made. It stays fixed through restarts of Caddy, so
   * that the notice can compare the port in use with it.
   */
  #firstPort = 0;
  #bridgePort = 0;
  #ipv6 = false;
  #restart: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(options: LocalPreviewsOptions) {
    const { binary, bridge, dataDir, env } = options;
    this.#options = options;
    this.#folder = join(dataDir, "preview");
    this.#caddyOptions = { binary, env, folder: this.#folder };
    this.#bridge = new PreviewBridge(bridge);
  }

  get notice(): string | null {
    // Zero means that no port has been chosen yet. With 9443 tried first and 9444 chosen, the
    // notice names both.
    if (this.#port === 0 || this.#port === this.#firstPort) return null;
    return `Port ${this.#firstPort} was unavailable. Saved port ${this.#port} for HTTPS previews.`;
  }

  get port(): number | null {
    return this.#port || null;
  }

  keys(prefix: string): string[] {
    return [...this.#targets.keys()].filter((key) => key.startsWith(prefix));
  }

  usedAt(prefix: string): number | null {
    return this.#bridge.usedAt(this.keys(prefix).flatMap((key) => this.#targets.get(key)?.host ?? []));
  }

  ensure(key: string, target: PreviewTarget): Promise<number | null> {
    return this.#inTurn(async () => {
      if (this.#closed) return null;
      if (!isLocalTarget(target)) throw new Error("Invalid local preview route.");
      // Kept for the rollback: if the sync fails, the key gets its former target back, or vanishes
      // if it had none, so a failed call leaves no target behind for a later sync to serve.
      const before = this.#targets.get(key);
      this.#targets.set(key, target);
      try {
        await this.#sync();
      } catch (error) {
        if (before) this.#targets.set(key, before);
        else this.#targets.delete(key);
        throw error;
      }
      return this.#port;
    });
  }

  release(key: string): Promise<void> {
    return this.#inTurn(async () => {
      // An unknown key changes nothing and needs no sync. Dropping the last target still syncs,
      // which writes empty lists and leaves Caddy running.
      if (this.#targets.delete(key) && !this.#closed) await this.#sync();
    });
  }

  /** The root that stands behind all certificates, as PEM text. Fails with ENOENT before the first preview. */
  rootCertificate(): Promise<string> {
    return readFile(join(this.#options.dataDir, PREVIEW_ROOT_CERT), "utf8");
  }

  async close(): Promise<void> {
    // Set before waiting in the queue: work queued earlier but not yet begun then does nothing,
    // and the end of Caddy caused by the stop below is not taken for a crash.
    this.#closed = true;
    clearTimeout(this.#restart);
    await this.#inTurn(async () => {
      // Together: Caddy waits for the requests that the bridge still holds.
      await Promise.all([this.#caddy?.stop(), this.#bridge.close()]);
      await rm(join(this.#options.dataDir, PREVIEW_HTTPS_STATE), { force: true });
    });
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    // The same key for each call puts all work in one line, so no two syncs change the port, Caddy
    // or the targets at once.
    return this.#queue.run("", work);
  }

  /** Serves the targets as they are now. Caddy hears nothing of them, so that it keeps all connections. */
  async #sync(): Promise<void> {
    const caddy = await this.#running();
    // A freshly started Caddy has no configuration yet. The field is set after loading succeeds,
    // so a failed load is tried again at the next sync.
    if (caddy !== this.#serving) await this.#serve(caddy);
    this.#serving = caddy;
    const targets = [...this.#targets.values()];
    // Has to be built after the port is settled, since a restart may move it. If port and targets
    // are unchanged, the file and the bridge are already right.
    const signature = JSON.stringify([this.#port, targets]);
    if (signature === this.#served) return;

    // Several keys may name one host; it is listed once, while the routes of all of them are kept.
    const hosts = [...new Set(targets.map(({ host }) => host))];
    const apps = targets.flatMap(({ routes }) =>
      routes.map((route) => ({
        host: route.host,
        path: route.kind === "path" ? route.path : "/",
        address: route.target,
      })),
    );
    const state: PreviewHttpsState = { pid: process.pid, hosts, apps, port: this.#port, notice: this.notice };
    replaceFile(join(this.#options.dataDir, PREVIEW_HTTPS_STATE), JSON.stringify(state));
    this.#bridge.configure(targets, this.#port);
    // Comes last, so that a failed write of the file is repeated by the next sync.
    this.#served = signature;
  }

  async #serve(caddy: Caddy): Promise<void> {
    const { dataDir, defaultPort, settings } = this.#options;
    // After a restart the port in use goes before the saved one, so that pages keep their origin
    // where possible.
    const first = firstPreviewPort(this.#port || settings.get(PORT_SETTING), defaultPort);
    this.#firstPort ||= first;
    // The callback is the trial of one port: it fails if the port is claimed or Caddy cannot load
    // the configuration. The field changes only once a trial has succeeded.
    this.#port = await choosePreviewPort(first, async (port) => {
      await portUnclaimed(port, this.#ipv6);
      const config = localCaddyConfig({
        dataDir,
        adminSocket: caddy.adminSocket,
        authority: this.#authority!,
        port,
        bridgePort: this.#bridgePort,
        ipv6: this.#ipv6,
      });
      await caddy.load(config);
    });
    if (this.#port !== settings.get(PORT_SETTING)) settings.set(PORT_SETTING, this.#port);
  }

  async #running(): Promise<Caddy> {
    if (this.#caddy?.isRunning) return this.#caddy;
    const { dataDir, env, openssl } = this.#options;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    // Made once and reused for later runs of Caddy; a failure leaves it null, so the next sync
    // tries again.
    this.#authority ??= await previewAuthority(dataDir, { openssl, path: env["PATH"] ?? "" });
    this.#bridgePort = await this.#bridge.start();
    // Being able to get a port at ::1 shows whether this machine has IPv6 loopback. It is tested
    // anew for each run of Caddy.
    this.#ipv6 = await unusedLoopbackPort("::1").then(
      () => true,
      () => false,
    );
    this.#caddy = await Caddy.start(this.#caddyOptions, () => this.#ended());
    return this.#caddy;
  }

  #ended(): void {
    if (this.#closed) return;
    this.#options.log("The HTTPS preview server stopped; restarting it.");
    this.#restartSoon();
  }

  #restartSoon(): void {
    // Leaves at most one restart pending. A failed attempt comes back here, so tries go on a
    // second apart until one succeeds or the previews are closed.
    clearTimeout(this.#restart);
    this.#restart = setTimeout(() => {
      this.#inTurn(async () => {
        if (!this.#closed) await this.#sync();
      }).catch(() => this.#restartSoon());
    }, RESTART_MS).unref();
  }
}

/** A preview leads to this machine's own ports, and nowhere else. */
function isLocalTarget({ host, routes }: PreviewTarget): boolean {
  const isLocal = (address: string) => LOOPBACK_TARGET.test(address);
  // Each route must carry the target's own host, and its hot-reload address, if it has one, must
  // be loopback too.
  return (
    previewHostname.safeParse(host).success &&
    routes.every((route) => route.host === host && isLocal(route.target) && isLocal(route.hmrTarget ?? route.target))
  );
}
