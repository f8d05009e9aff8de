import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { dist, KEEP_MS, root } from "./build.ts";
import { macCache, makeMacApplication, type Processor, versionOf } from "./mac-application.ts";

const PROGRAM = "Tarnwick.app/Contents/MacOS/Tarnwick";
/** Tells a Mac of an application that lies where it looks for none. */
const REGISTER =
  "/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister";

/**
 * The program of a desktop shell that starts this checkout under Tarnwick's own name. A Mac gives links and permissions
 * to applications, and knows the shell that npm brings as another one.
 */
export async function ownMacShell({ shell = join(root, "node_modules/electron/dist"), cache = macCache } = {}) {
  const processor: Processor = process.arch === "x64" ? "x64" : "arm64";
  const sources = ["scripts/mac-application.ts", "scripts/mac-shell.ts", "app/icon.svg", "package.json"];
  const hash = createHash("sha256").update(versionOf("electron"));
  for (const source of sources) hash.update(readFileSync(join(root, source)));
  const made = join(cache, "desktop-shell");
  const folder = join(made, hash.digest("hex").slice(0, 16));
  const program = join(folder, processor === "x64" ? "mac" : "mac-arm64", PROGRAM);
  const complete = join(folder, "complete");
  if (existsSync(complete)) {
    writeFileSync(complete, "");
    return program;
  }
  for (const earlier of globSync(join(made, "*"))) {
    const used = statSync(join(earlier, "complete"), { throwIfNoEntry: false });
    // It may still run.
    if (!used || Date.now() - used.mtimeMs > KEEP_MS) rmSync(earlier, { recursive: true });
  }
  const application = join(folder, "application");
  mkdirSync(join(application, "dist/main"), { recursive: true });
  const start = pathToFileURL(join(dist, "main/main.js")).href;
  writeFileSync(join(application, "dist/main/main.js"), `await import(${JSON.stringify(start)});\n`);
  await makeMacApplication({
    application,
    output: folder,
    processors: [processor],
    target: "dir",
    config: {
      // An installed Tarnwick has another.
      appId: "local.tarnwick.development",
      electronDist: shell,
      asar: false,
      files: ["dist/main/main.js"],
      // Signed below: it starts without a signature as well.
      mac: { identity: null },
    },
  });
  if (process.platform === "darwin") {
    const app = join(program, "../../..");
    // This signature vouches for nobody, but a Mac shows notifications only of what has one.
    const { status } = spawnSync("codesign", ["--force", "--deep", "--sign", "-", app], { stdio: "inherit" });
    spawnSync(REGISTER, ["-f", app], { stdio: "inherit" });
    // The next start makes it anew.
    if (status !== 0) return program;
  }
  writeFileSync(complete, "");
  return program;
}
