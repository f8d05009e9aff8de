// Builds what changed and opens the application: in its desktop shell, or in Chromium where the shell cannot be had.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build, dist, root } from "./build.ts";

const DAY_MS = 24 * 60 * 60 * 1_000;

/** The desktop shell's program; fetched at the first start, and after a failure not again for a day. */
function desktopShell(): string | null {
  const folder = join(root, "node_modules/electron");
  const program = () => {
    const name = join(folder, "path.txt");
    const path = existsSync(name) && join(folder, "dist", readFileSync(name, "utf8"));
    return path && existsSync(path) ? path : null;
  };
  if (process.env["TARN_LOCAL_SHELL"] === "chromium") return null;
  if (program()) return program();
  const failed = join(root, ".cache/desktop-shell-failed");
  if (existsSync(failed) && Date.now() - statSync(failed).mtimeMs < DAY_MS) return null;
  console.error("Fetching the desktop shell, once.");
  spawnSync(process.execPath, [join(folder, "install.js")], { stdio: "ignore", timeout: 10 * 60_000 });
  if (program()) return program();
  mkdirSync(join(root, ".cache"), { recursive: true });
  writeFileSync(failed, "");
  console.error("The desktop shell could not be fetched. Tarnwick opens in Chromium.");
  return null;
}

await build();
const shell = desktopShell();
// Agents have it in their environment. With it the shell would be no more than Node.
const { ELECTRON_RUN_AS_NODE: _, ...env } = process.env;
const [program, application] = shell ? [shell, root] : [process.execPath, join(dist, "main/main.js")];
const child = spawn(program, [application, ...process.argv.slice(2)], { stdio: "inherit", env });
// Ctrl+C and the end of the terminal reach the application by themselves. A second signal would cut its quit short.
for (const signal of ["SIGINT", "SIGHUP"] as const) process.on(signal, () => {});
process.on("SIGTERM", () => child.kill("SIGTERM"));
child.on("exit", (code) => process.exit(code ?? 1));
