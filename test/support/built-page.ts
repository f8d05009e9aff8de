import { join } from "node:path";
import { type Browser, type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { type PreviewServer, preview } from "vite";
import { afterAll, afterEach, beforeAll, expect } from "vitest";
import { root } from "../../scripts/build.ts";
import { findChromium } from "../../src/platform/loopback/find-chromium.ts";
import { buildPage } from "./page-build.ts";
import { BUILD_MS, PATIENCE_MS } from "./patience.ts";

/** What the window's own page allows: no evaluation, no inline scripts. */
const POLICY = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self' data:",
  "connect-src 'self' blob: data:",
].join("; ");
// Documents in sandboxed frames have no origin, and load their fonts from here.
const HEADERS = { "content-security-policy": POLICY, "access-control-allow-origin": "*" };

export type OpenOptions = BrowserContextOptions & {
  /** Runs before the page's own scripts. */
  prepare?: (page: Page) => Promise<unknown>;
};

/**
 * Builds a page of the folder `app/` unless that is done, and opens it in Chromium as often as the tests of a file or a
 * group like. A test fails when its page has warned of anything.
 */
export function builtPage(entry: string): { open(options?: OpenOptions): Promise<Page> } {
  const faults: string[] = [];
  let server: PreviewServer | undefined;
  let browser: Browser | undefined;

  beforeAll(async () => {
    const outDir = await buildPage(entry);
    server = await preview({
      configFile: join(root, "vite.config.ts"),
      logLevel: "error",
      build: { outDir },
      preview: { port: 0, headers: HEADERS },
    });
    browser = await chromium.launch({ executablePath: findChromium()!, args: ["--no-sandbox"] });
  }, BUILD_MS);
  afterEach(async () => {
    for (const context of browser?.contexts() ?? []) await context.close();
    expect(faults.splice(0)).toEqual([]);
  });
  afterAll(async () => {
    await browser?.close();
    await server?.close();
  });

  return {
    async open({ prepare, ...options } = {}) {
      const context = await browser!.newContext({
        viewport: { width: 1440, height: 900 },
        reducedMotion: "reduce",
        ...options,
      });
      const page = await context.newPage();
      page.setDefaultTimeout(PATIENCE_MS);
      page.on("pageerror", (error) => faults.push(error.message));
      page.on("console", (message) => {
        if (!["error", "warning"].includes(message.type())) return;
        // Chromium asks for an icon by itself.
        if (message.location().url.endsWith("/favicon.ico")) return;
        // A container that starts elsewhere changes the machine's networks: the page asks again for what it lost then.
        if (message.text().includes("net::ERR_NETWORK_CHANGED")) return;
        faults.push(message.text());
      });
      await prepare?.(page);
      await page.goto(new URL(entry, server!.resolvedUrls!.local[0]).href);
      // The window draws nothing before it knows what was being written in it.
      if (entry === "index.html") await page.locator("#app:not(:empty)").waitFor({ state: "attached" });
      return page;
    },
  };
}
