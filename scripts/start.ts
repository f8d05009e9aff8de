// Builds what changed and opens the application: in its desktop shell, or in Chromium where the shell cannot be had.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { build, dist, root } from "./build.ts";

const FETCH_MS = 10 * 60_000;

/** The desktop shell's program. It is fetched at the first start that can. */
function desktopShell(): string | null {
  if (process.env["TARN_LOCAL_SHELL"] === "chromium") return null;
  const folder = join(root, "node_modules/electron");
  const program = () => {
    const name = join(folder, "path.txt");
    const path = existsSync(name) && join(folder, "dist", readFileSync(name, "utf8"));
    return path && existsSync(path) ? path : null;
  };
  if (program()) return program();
  console.error("Fetching the desktop shell, once. It has some 120 MB.");
  // Its progress is written to the terminal, and so is why it failed.
  const env = { ...process.env, NODE_USE_ENV_PROXY: "1" };
  spawnSync(process.execPath, [join(folder, "install.js")], { env, stdio: "inherit", timeout: FETCH_MS });
  if (program()) return program();
  console.error(
    "The desktop shell could not be fetched, for the reason above. Tarnwick opens in Chromium, where keys that you saved in the shell stay locked. The next start tries again.",
  );
  return null;
}

async function start(shell: string | null): Promise<[program: string, ...args: string[]]> {
  if (!shell) return [process.execPath, join(dist, "main/main.js")];
  if (process.platform !== "darwin") return [shell, root];
  try {
    const { ownMacShell } = await import("./mac-shell.ts");
    return [await ownMacShell()];
  } catch (error) {
    console.error("This Mac will know Tarnwick as Electron, and open no links to threads with it:", error);
    return [shell, root];
  }
}

await build();
const [program, ...args] = await start(desktopShell());
// Agents have it in their environment. With it the shell would be no more than Node.
const { ELECTRON_RUN_AS_NODE: _, PATH = "", ...env } = process.env;
// npm puts folders of this checkout first, where agents would find other programs than the person does.
const path = PATH.split(delimiter).filter((folder) => !/\/node_modules\/(?:\.bin|@npmcli\/.+)$/.test(folder));
const child = spawn(program, [...args, ...process.argv.slice(2)], {
  stdio: "inherit",
  env: { ...env, PATH: path.join(delimiter) },
});
// Ctrl+C and the end of the terminal reach the application by themselves. A second signal would cut its quit short.
for (const signal of ["SIGINT", "SIGHUP"] as const) process.on(signal, () => {});
process.on("SIGTERM", () => child.kill("SIGTERM"));
child.on("exit", (code) => process.exit(code ?? 1));
