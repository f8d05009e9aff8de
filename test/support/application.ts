import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type Browser, chromium, type Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { dist } from "../../scripts/build.ts";
import { onDesktop } from "./desktop-tester.ts";
import { temporaryFolder } from "./temporary-folder.ts";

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
};

type StartOptions = { dataDir?: string; args?: string[]; env?: NodeJS.ProcessEnv };

/** Starts the built application as a person would, in Chromium without a screen, and ends it with the test. */
export async function startApplication({ dataDir, args = [], env = {} }: StartOptions = {}): Promise<Application> {
  const folder = dataDir ?? join(await temporaryFolder(), "data");
  const socket = join(await temporaryFolder(), "desktop");
  const child = spawn(process.execPath, [join(dist, "main/main.js"), ...args], {
    env: {
      ...process.env,
      TARN_LOCAL_DATA_DIR: folder,
      TARN_LOCAL_HEADLESS: "1",
      TARN_LOCAL_TEST_SOCKET: socket,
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
  onTestFinished(async () => {
    await browser?.close();
    child.kill("SIGKILL");
    await exited;
  });

  const pages = async () => {
    browser ??= await chromium.connectOverCDP(await onDesktop<string>(socket, { do: "devtools" }));
    return browser.contexts().flatMap((context) => context.pages());
  };
  return {
    dataDir: folder,
    log: () => written,
    pages,
    async firstPage() {
      await expect.poll(async () => (await pages().catch(() => [])).length, { timeout: 20_000 }).toBeGreaterThan(0);
      const [page] = await pages();
      await page!.locator("#app > *").first().waitFor();
      return page!;
    },
    desktop: (request) => onDesktop(socket, request),
    controllerPid: () => ownerOf(folder),
    exited,
    process: child,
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
