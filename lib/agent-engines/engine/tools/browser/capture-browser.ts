import { createRequire } from "node:module";
import { join } from "node:path";
import type { Browser, BrowserType } from "playwright-core";
import type { Environment } from "../../../account-environment.ts";
import { findHostBinary } from "../../../host-binaries.ts";
import type { ReachableAddresses } from "../reachable-addresses.ts";
import { openGuardedProxy } from "./guarded-proxy.ts";
import { PageSession } from "./page-session.ts";
import { VIDEO_SIZE } from "./recorder.ts";

const CHROME = {
  names: ["google-chrome", "google-chrome-stable", "chromium", "chromium-browser", "Google Chrome", "Chromium"],
  identity: /^(?:Google Chrome|Chromium) \d/,
};
const MAC_FOLDERS = ["Google Chrome", "Chromium"].map((name) => `/Applications/${name}.app/Contents/MacOS`);

export type CaptureBrowserOptions = {
  environment: Environment;
  addresses: ReachableAddresses;
  ending: AsyncDisposableStack;
};

/** The run's own browser, which nobody sees. Its page stays as it was from one call to the next. */
export class CaptureBrowser {
  readonly #options: CaptureBrowserOptions;
  #browser: Promise<Browser> | undefined;
  #session: PageSession | undefined;
  #turn: Promise<unknown> = Promise.resolve();

  constructor(options: CaptureBrowserOptions) {
    this.#options = options;
  }

  /** Lets one call after the other use the page. A clean one begins as a new visitor. */
  use<Result>(isClean: boolean, work: (session: PageSession, browser: Browser) => Promise<Result>): Promise<Result> {
    const turn = this.#turn
      .catch(() => {})
      .then(async () => {
        const browser = await this.#open();
        const isUsable = this.#session && !this.#session.page.isClosed();
        if (isClean || !isUsable) {
          await this.#session?.page.context().close();
          const context = await browser.newContext({ viewport: VIDEO_SIZE });
          this.#session = await PageSession.open(context, this.#options.addresses);
        }
        return work(this.#session!, browser);
      });
    this.#turn = turn;
    return turn;
  }

  async #open(): Promise<Browser> {
    if (!(await this.#browser?.catch(() => null))?.isConnected()) this.#browser = this.#launch();
    return this.#browser!;
  }

  async #launch(): Promise<Browser> {
    const { environment, addresses, ending } = this.#options;
    const chromium = loadDriver(environment);
    const executablePath = await findHostBinary(CHROME, [environment["PATH"], ...MAC_FOLDERS].join(":"));
    if (!executablePath)
      throw new Error("There is no browser on this machine. The person can install Google Chrome, then this works.");
    const proxy = ending.use(await openGuardedProxy(addresses));
    const browser = await chromium.launch({
      executablePath,
      // Root has no sandbox to give away.
      chromiumSandbox: process.getuid?.() !== 0,
      proxy: { server: proxy.url },
      // Browsers with windows and those without have different names for it.
      args: ["webrtc", "force-webrtc"].map((name) => `--${name}-ip-handling-policy=disable_non_proxied_udp`),
      env: {
        PATH: environment["PATH"],
        HOME: environment["HOME"],
        TMPDIR: environment["TMPDIR"],
        LANG: environment["LANG"],
      },
    });
    ending.defer(() => browser.close());
    return browser;
  }
}

/** The package that drives browsers lies beside the engine's program, or where the application was checked out. */
function loadDriver({ TARN_CAPTURE_PW_DIR: checkout, TARN_NODE_ENGINE_MCP_DIR: engineDir }: Environment): BrowserType {
  for (const folder of [checkout, engineDir]) {
    if (!folder) continue;
    try {
      return createRequire(join(folder, "package.json"))("playwright-core").chromium;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "MODULE_NOT_FOUND") throw error;
    }
  }
  throw new Error("The browser tools are not part of this installation.");
}
