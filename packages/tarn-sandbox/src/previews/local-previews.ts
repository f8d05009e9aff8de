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
import {
  choosePreviewPort,
  firstPreviewPort,
  isBindFailure,
  portUnclaimed,
  unusedLoopbackPort,
} from "./preview-port.ts";
import { routingCaddyfile } from "./routing-caddyfile.ts";

/** The setting that keeps the port, and with it the origins under which pages store their data. */
const PORT_SETTING = "preview.httpsPort";
const LOOPBACK_TARGET = /^127\.0\.0\.1:\d{1,5}$/;
const RESTART_MS = 1_000;
const ROUTING_PORT_TRIES = 3;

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
  /** The targets that Caddy serves, as a text; empty while it serves none of ours. */
  #loaded = "";
  #port = 0;
  #firstPort = 0;
  #bridgePort = 0;
  #routingPort = 0;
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
      const before = this.#targets.get(key);
      this.#targets.set(key, target);
      try {
        await this.#sync();
      } catch (error) {
        // One that Caddy refuses must not keep it from the others.
        if (before) this.#targets.set(key, before);
        else this.#targets.delete(key);
        throw error;
      }
      return this.#port;
    });
  }

  release(key: string): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#targets.delete(key) && !this.#closed) await this.#sync();
    });
  }

  /** The root that stands behind all certificates, as PEM text. Fails with ENOENT before the first preview. */
  rootCertificate(): Promise<string> {
    return readFile(join(this.#options.dataDir, PREVIEW_ROOT_CERT), "utf8");
  }

  async close(): Promise<void> {
    this.#closed = true;
    clearTimeout(this.#restart);
    await this.#inTurn(async () => {
      // Together: Caddy waits for the requests that the bridge still holds.
      await Promise.all([this.#caddy?.stop(), this.#bridge.close()]);
      await rm(join(this.#options.dataDir, PREVIEW_HTTPS_STATE), { force: true });
    });
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run("", work);
  }

  /** Has Caddy serve the targets as they are now. */
  async #sync(): Promise<void> {
    const caddy = await this.#running();
    const targets = [...this.#targets.values()];
    const signature = JSON.stringify(targets);
    if (signature === this.#loaded) return;

    const { settings, defaultPort } = this.#options;
    const first = firstPreviewPort(this.#port || settings.get(PORT_SETTING), defaultPort);
    this.#firstPort ||= first;
    const hosts = [...new Set(targets.map(({ host }) => host))];
    const port = await this.#withRoutingPort(async (routingPort) => {
      const routing = targets.length === 0 ? {} : await caddy.servers(routingCaddyfile(targets, routingPort));
      return choosePreviewPort(first, (candidate) => this.#serveAt(candidate, caddy, { hosts, routing, routingPort }));
    });
    if (port !== settings.get(PORT_SETTING)) settings.set(PORT_SETTING, port);
    this.#port = port;
    const apps = targets.flatMap(({ routes }) =>
      routes.map((route) => ({
        host: route.host,
        path: route.kind === "path" ? route.path : "/",
        address: route.target,
      })),
    );
    const state: PreviewHttpsState = { pid: process.pid, hosts, apps, port, notice: this.notice };
    replaceFile(join(this.#options.dataDir, PREVIEW_HTTPS_STATE), JSON.stringify(state));
    this.#loaded = signature;
  }

  async #serveAt(
    port: number,
    caddy: Caddy,
    { hosts, routing, routingPort }: { hosts: string[]; routing: Record<string, unknown>; routingPort: number },
  ): Promise<void> {
    if (!this.#loaded || port !== this.#port) await portUnclaimed(port, this.#ipv6);
    const { served } = this.#bridge;
    // Caddy may ask it for a certificate at once.
    this.#bridge.configure({ hosts, httpsPort: port, routingPort });
    try {
      const config = localCaddyConfig({
        dataDir: this.#options.dataDir,
        adminSocket: caddy.adminSocket,
        authority: this.#authority!,
        hosts,
        port,
        bridgePort: this.#bridgePort,
        ipv6: this.#ipv6,
        routing,
      });
      await caddy.load(config);
    } catch (error) {
      // What Caddy served before, it still serves.
      this.#bridge.configure(served);
      throw error;
    }
  }

  /** Does the work with the port of the routing, and with another one when a program has taken that. */
  async #withRoutingPort<Result>(work: (port: number) => Promise<Result>): Promise<Result> {
    for (let attempt = 1; ; attempt++) {
      const port = this.#routingPort;
      try {
        return await work(port);
      } catch (error) {
        const isTaken = isBindFailure(error, port) && String(error).includes(`127.0.0.1:${port}:`);
        if (!isTaken || attempt === ROUTING_PORT_TRIES) throw error;
        this.#routingPort = await unusedLoopbackPort();
      }
    }
  }

  async #running(): Promise<Caddy> {
    if (this.#caddy?.isRunning) return this.#caddy;
    this.#loaded = "";
    const { dataDir, env, openssl } = this.#options;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    this.#authority ??= await previewAuthority(dataDir, { openssl, path: env["PATH"] ?? "" });
    this.#bridgePort = await this.#bridge.start();
    this.#routingPort ||= await unusedLoopbackPort();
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
  return (
    previewHostname.safeParse(host).success &&
    routes.every((route) => route.host === host && isLocal(route.target) && isLocal(route.hmrTarget ?? route.target))
  );
}
