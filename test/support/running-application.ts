import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";
import type { Browser, Page } from "playwright-core";
import { dist } from "../../scripts/build.ts";
import { attachToWindows, onDesktop } from "./desktop-tester.ts";
import { PATIENCE_MS } from "./patience.ts";

export type Application = {
  dataDir: string;
  /** Everything that it wrote to its log so far. */
  log(): string;
  /** The app windows' pages, in the order in which they opened. */
  pages(): Promise<Page[]>;
  /** The first window's page, once the window app draws it. */
  firstPage(): Promise<Page>;
  desktop: <Answer = null>(request: Parameters<typeof onDesktop>[1]) => Promise<Answer>;
  /** The process that owns the data now: its controller. */
  controllerPid(): number | null;
  exited: Promise<number | null>;
  process: ChildProcess;
  /** Ends it at once, as a crash would. */
  end(): Promise<void>;
};

/** The application's temporary files stay beside its data: a run that is killed leaves some. */
export type ApplicationOptions = { dataDir: string; socket: string; args?: string[]; env?: NodeJS.ProcessEnv };

/** Starts the built application as a person would, in Chromium without a screen. */
export function openApplication({ dataDir, socket, args = [], env = {} }: ApplicationOptions): Application {
  const child = spawn(process.execPath, [join(dist, "main/main.js"), ...args], {
    env: {
      ...process.env,
      TARN_LOCAL_DATA_DIR: dataDir,
      TARN_LOCAL_HEADLESS: "1",
      TARN_LOCAL_TEST_SOCKET: socket,
      TMPDIR: dirname(dataDir),
      ...env,
    },
    stdio: ["ignore", "ignore", "pipe"],
  });
  let written = "";
  child.stderr.on("data", (chunk) => {
    written += chunk;
  });
  const exited = once(child, "exit").then(([code]) => code as number | null);
  let browser: Browser | undefined;

  const pages = async () => {
    browser ??= await attachToWindows(socket);
    return browser.contexts().flatMap((context) => context.pages());
  };
  return {
    dataDir,
    log: () => written,
    pages,
    async firstPage() {
      const deadline = Date.now() + PATIENCE_MS;
      for (;;) {
        const [page] = await pages().catch(() => []);
        if (page) {
          await page.locator("#app > *").first().waitFor();
          return page;
        }
        if (Date.now() > deadline) throw new Error(`No window opened. The application's log:\n${written}`);
        await delay(20);
      }
    },
    desktop: (request) => onDesktop(socket, request),
    controllerPid: () => ownerOf(dataDir),
    exited,
    process: child,
    async end() {
      await browser?.close();
      child.kill("SIGKILL");
      await exited;
    },
  };
}

/** The process id in the database's owner row; null when nobody has it open. */
export function ownerOf(dataDir: string): number | null {
  const database = new DatabaseSync(join(dataDir, "controller/local.sqlite"), { readOnly: true });
  try {
    const owner = database.prepare("SELECT pid FROM controller_owner").get();
    return owner ? Number(owner["pid"]) : null;
  } finally {
    database.close();
  }
}
