import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { inTime, sleep } from "#shared/waiting.ts";
import { BLINK_FEATURES, BROWSER_FEATURES } from "../blink-features.ts";
import { DevTools } from "./devtools.ts";
import { keepNoSecrets } from "./profile-preferences.ts";

/** What keeps Chromium to itself: no first-run pages, no questions, no calls home. */
const QUIET = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-startup-window",
  "--no-service-autorun",
  "--no-pings",
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-client-side-phishing-detection",
  "--disable-component-extensions-with-background-pages",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-extensions",
  "--disable-search-engine-choice-screen",
  "--disable-session-crashed-bubble",
  "--disable-sync",
  // Else a link without encryption is asked about twice: Chromium tries it with encryption first.
  "--disable-features=AutofillServerCommunication,HttpsUpgrades,MediaRouter,OptimizationHints,Translate",
  "--hide-crash-restore-bubble",
  "--metrics-recording-only",
  // Chromium keeps no secrets of ours, and must not ask for the person's keychain.
  "--password-store=basic",
  "--use-mock-keychain",
];

/** How long an earlier Chromium may take to leave the profile before it is ended. */
const PROFILE_GRACE_MS = 5_000;

/** How much of what Chromium complains about is kept, and how long its last words may take. */
const MAX_COMPLAINT = 4_000;
const LAST_WORDS_MS = 200;

/** How long a second start may take to hand its request to the Chromium that runs. */
const HAND_OVER_MS = 10_000;

export type ChromiumOptions = {
  program: string;
  profile: string;
  headless: boolean;
  /** Loopback port that serves the host of the window app. */
  appHost: { name: string; port: number };
  /** Opens a DevTools port as well. For tests only: any program of this machine can find it. */
  devToolsPort: boolean;
  env: NodeJS.ProcessEnv;
};

export type Chromium = { process: ChildProcess; devTools: DevTools };

/** Starts Chromium without a window. It ends by itself when this process does, since its pipe breaks then. */
export async function startChromium(options: ChromiumOptions): Promise<Chromium> {
  mkdirSync(options.profile, { recursive: true, mode: 0o700 });
  await freeProfile(options.profile);
  keepNoSecrets(options.profile);
  const child = spawn(options.program, [...QUIET, ...argumentsFor(options)], {
    env: options.env,
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // Ctrl+C in the terminal asks the application to quit, which its windows must live to see.
    detached: true,
  });
  const devTools = new DevTools({ output: child.stdio[3] as Writable, input: child.stdio[4] as Readable });
  child.once("exit", () => devTools.close());
  child.once("error", () => devTools.close());
  let said = "";
  child.stderr!.setEncoding("utf8").on("data", (text) => {
    said = (said + text).slice(-MAX_COMPLAINT);
  });
  try {
    await devTools.browser.send("Browser.getVersion");
  } catch {
    // Its last words may come after its exit.
    await inTime(once(child, "close"), LAST_WORDS_MS, () => {});
    // Places in Chromium's own code tell a person nothing.
    const complaint = said.replaceAll(/^(\[.*?\] |#\d.*\n)/gm, "");
    throw new Error(`${options.program} did not start. ${complaint}`.trim());
  }
  return { process: child, devTools };
}

/**
 * Opens a window without a browser's controls. Chromium takes such requests from a second start on its profile only.
 * Should the first one be gone by then, the second would be a browser that nobody steers: it ends with the signal, in
 * time, or with this process, by its pipe.
 */
export async function openOnScreen(options: ChromiumOptions, url: string, signal: AbortSignal): Promise<void> {
  const child = spawn(options.program, [...argumentsFor(options), `--app=${url}`], {
    env: options.env,
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
    timeout: HAND_OVER_MS,
    signal,
  });
  const [code] = await once(child, "exit");
  if (code !== 0) throw new Error("Chromium opened no window.");
}

function argumentsFor({ profile, headless, appHost, devToolsPort }: ChromiumOptions): string[] {
  return [
    "--remote-debugging-pipe",
    `--user-data-dir=${profile}`,
    // Chromium would run a page under a name below the application's in the application's own process.
    `--host-resolver-rules=MAP ${appHost.name}:80 127.0.0.1:${appHost.port}, MAP *.${appHost.name} ~NOTFOUND`,
    // Else a bar across each window warns the person of the flag above.
    "--test-type",
    `--enable-blink-features=${BLINK_FEATURES}`,
    `--enable-features=${BROWSER_FEATURES}`,
    ...(headless ? ["--headless", "--screen-info={1920x1080}"] : []),
    ...(devToolsPort ? ["--remote-debugging-port=0"] : []),
    // Chromium's sandbox refuses to run as root.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
}

/** Waits until an earlier Chromium has left the profile. One that hangs is ended: it would swallow the new start. */
async function freeProfile(profile: string): Promise<void> {
  const until = Date.now() + PROFILE_GRACE_MS;
  for (let holder = holderOf(profile); holder !== null; holder = holderOf(profile)) {
    if (Date.now() > until) process.kill(holder, "SIGKILL");
    await sleep(20);
  }
}

/** The living Chromium that uses the profile, by the link `<host>-<pid>` that it keeps there. */
function holderOf(profile: string): number | null {
  try {
    const pid = Number(readlinkSync(join(profile, "SingletonLock")).split("-").at(-1));
    const command = execFileSync("ps", ["-ww", "-o", "command=", "-p", String(pid)], { encoding: "utf8" });
    return command.includes(`--user-data-dir=${profile}`) ? pid : null;
  } catch {
    // No link, or a link that a Chromium left which is no more.
    return null;
  }
}
