// Makes the application for Macs, and says where. With `--feed=URL` it is made for every Mac, and zipped beside the files
// from which installed ones update themselves; put all that at the address.
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { copyToolPrograms } from "../lib/agent-engines/host-tool-files.ts";
import { build, dist, root } from "./build.ts";
import { licenses } from "./licenses.ts";
import { macCache, makeMacApplication, type Processor, versionOf } from "./mac-application.ts";

export type PackageOptions = {
  processors: readonly Processor[];
  /** Where installed applications look for updates. */
  feed?: string | undefined;
  output?: string;
  /** Holds the desktop shell's `Electron.app`. Otherwise it is downloaded. */
  shell?: string;
};

const OUTPUT = join(process.platform === "darwin" ? macCache : dist, "package");

/** Packages that the controller loads from where they are installed, and those with programs for one processor. */
const NATIVE = ["sharp", "@vscode/ripgrep", "@ast-grep/cli"];

/** Packs the application, which needs nothing of this checkout. */
export async function packageApplication(options: PackageOptions): Promise<void> {
  const { processors, feed, output = OUTPUT, shell } = options;
  rmSync(output, { recursive: true, force: true });
  const staged = join(output, "staged");
  using _ = { [Symbol.dispose]: () => rmSync(staged, { recursive: true }) };
  const application = join(staged, "application");
  await build(join(application, "dist"));
  for (const processor of processors) layResources(join(staged, processor), join(application, "dist"), processor);
  // Compiled scripts and other makers' libraries, which the shell needs for its pages and for Node, and the microphone.
  // Told here, since Macs may refuse such a file for its comments.
  const entitlements = join(root, "scripts/mac-entitlements.plist");
  await makeMacApplication({
    application,
    output,
    processors,
    target: feed ? "zip" : "dir",
    config: {
      // Macs tie to it what the person allowed the application.
      appId: "local.tarnwick.desktop",
      files: [
        "dist/{main,bridge,preview-bridge,artifact-viewer,renderer,controller}/**",
        "dist/*.png",
        "!**/*.map",
        "!**/node_modules/**",
      ],
      // Git and Node work on real folders only.
      asarUnpack: ["dist/{controller,preview-bridge,artifact-viewer}/**", "package.json"],
      extraResources: [
        { from: `${staged}/\${arch}`, to: "." },
        // Left out of any folder that it is the top of.
        { from: `${staged}/\${arch}/node_modules`, to: "node_modules" },
      ],
      artifactName: "${productName}-${version}-${arch}.${ext}",
      publish: feed ? { provider: "generic", url: feed } : null,
      electronDist: shell ?? null,
      // Engines are the shell run as Node.
      electronFuses: {
        runAsNode: true,
        onlyLoadAppFromAsar: true,
        enableEmbeddedAsarIntegrityValidation: true,
        enableNodeOptionsEnvironmentVariable: false,
        enableNodeCliInspectArguments: false,
      },
      mac: {
        entitlements,
        entitlementsInherit: entitlements,
        // Without a certificate Apple's processors still want a signature, which then vouches for nobody.
        ...(!hasCertificate() && { identity: "-", hardenedRuntime: false }),
      },
    },
  });
}

/** What lies beside the archive. */
function layResources(folder: string, built: string, processor: Processor): void {
  const machine = `darwin-${processor}`;
  const programs = join(folder, "programs");
  mkdirSync(programs, { recursive: true });
  writeFileSync(join(programs, "package.json"), "{}");
  const wanted = NATIVE.map((name) => `${name}@${versionOf(name)}`);
  const system = ["--os=darwin", `--cpu=${processor}`];
  execFileSync("npm", ["install", ...system, "--ignore-scripts", "--no-audit", "--no-fund", ...wanted], {
    cwd: programs,
    stdio: ["ignore", "ignore", "inherit"],
  });
  const engine = join(folder, "node-engine");
  cpSync(join(built, "node-engine"), engine, {
    recursive: true,
    filter: (path) => !path.endsWith(".map") && path !== join(built, "node-engine/bin"),
  });
  copyToolPrograms(join(programs, "node_modules"), engine, machine);
  for (const name of ["sharp", "@img", "detect-libc", "semver"])
    cpSync(join(programs, "node_modules", name), join(folder, "node_modules", name), { recursive: true });
  rmSync(programs, { recursive: true });

  const copy = (from: string, to: string) => cpSync(join(root, from), join(folder, to), { recursive: true });
  writeFileSync(join(folder, "licenses.txt"), licenses());
  copy("node_modules/@1password", "node_modules/@1password");
  copy("node_modules/playwright-core", "pw/node_modules/playwright-core");
  copy("lib/templates/starters", "app.asar.unpacked/lib/templates/starters");
  copy("src/main/terminal-command/tarn", "cli/bin/tarn");
}

/** Whether this person can sign applications for other Macs. */
function hasCertificate(): boolean {
  if (process.env["CSC_LINK"] || process.env["CSC_NAME"]) return true;
  if (process.platform !== "darwin") return false;
  const identities = execFileSync("security", ["find-identity", "-v", "-p", "codesigning"], { encoding: "utf8" });
  return identities.includes("Developer ID Application");
}

if (import.meta.main) {
  const feed = process.argv.find((argument) => argument.startsWith("--feed="))?.slice("--feed=".length);
  await packageApplication({ feed, processors: feed ? ["arm64", "x64"] : [process.arch === "x64" ? "x64" : "arm64"] });
  console.log(`Made in ${OUTPUT}`);
}
