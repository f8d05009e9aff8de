// Makes the application for Macs in dist/package/. With `--feed=URL` it is made for every Mac, and zipped beside the files
// from which installed ones update themselves; put all that at the address.
import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Arch, Platform, build as pack } from "electron-builder";
import { copyToolPrograms } from "../lib/agent-engines/host-tool-files.ts";
import { THREAD_LINK_SCHEME } from "../shared/links/thread-link.ts";
import { build, dist, root } from "./build.ts";
import { writeMacIcon } from "./mac-icon.ts";

type Processor = "arm64" | "x64";

export type PackageOptions = {
  processors: readonly Processor[];
  /** Where installed applications look for updates. */
  feed?: string | undefined;
  output?: string;
  /** Holds the desktop shell's `Electron.app`. Otherwise it is downloaded. */
  shell?: string;
};

const read = (path: string) => JSON.parse(readFileSync(join(root, path), "utf8"));
const versionOf = (name: string): string => read(`node_modules/${name}/package.json`).version;

/** Packages that the controller loads from where they are installed, and those with programs for one processor. */
const NATIVE = ["sharp", "@vscode/ripgrep", "@ast-grep/cli"];

/** Packs the application, which needs nothing of this checkout. */
export async function packageApplication(options: PackageOptions): Promise<void> {
  const { processors, feed, output = join(dist, "package"), shell } = options;
  const staged = join(output, "staged");
  rmSync(output, { recursive: true, force: true });
  const application = join(staged, "application");
  await build(join(application, "dist"));
  // The packer reads from the whole of it which packages belong to the application, and there are none.
  const { name, version, description, main } = read("package.json");
  writeFileSync(
    join(application, "package.json"),
    JSON.stringify({ name, version, description, main, type: "module" }),
  );
  for (const processor of processors) layResources(join(staged, processor), join(application, "dist"), processor);
  await writeMacIcon(join(root, "app/icon.svg"), join(staged, "icon.icns"));

  await pack({
    projectDir: root,
    publish: "never",
    targets: Platform.MAC.createTarget(feed ? "zip" : "dir", ...processors.map((processor) => Arch[processor])),
    config: {
      // Macs tie to it what the person allowed the application.
      appId: "local.tarnwick.desktop",
      productName: "Tarnwick",
      electronVersion: versionOf("electron"),
      directories: { app: application, output },
      files: ["dist/{main,bridge,renderer,controller}/**", "dist/*.png", "!**/*.map", "!**/node_modules/**"],
      // Git and Node work on real folders only.
      asarUnpack: ["dist/controller/**", "package.json"],
      extraResources: [
        { from: `${staged}/\${arch}`, to: "." },
        // Left out of any folder that it is the top of.
        { from: `${staged}/\${arch}/node_modules`, to: "node_modules" },
      ],
      protocols: { name: "Tarnwick thread", schemes: [THREAD_LINK_SCHEME], role: "Viewer" },
      artifactName: "${productName}-${version}-${arch}.${ext}",
      publish: feed ? { provider: "generic", url: feed } : null,
      npmRebuild: false,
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
        category: "public.app-category.developer-tools",
        icon: join(staged, "icon.icns"),
        entitlements: join(root, "scripts/mac-entitlements.plist"),
        entitlementsInherit: join(root, "scripts/mac-entitlements.plist"),
        extendInfo: {
          NSMicrophoneUsageDescription: "Tarnwick writes down what you say when you dictate a prompt.",
          CFBundleDocumentTypes: [
            {
              CFBundleTypeName: "Folder",
              CFBundleTypeRole: "Editor",
              LSHandlerRank: "Alternate",
              LSItemContentTypes: ["public.folder"],
            },
          ],
        },
        // Without a certificate Apple's processors still want a signature, which then vouches for nobody.
        ...(!hasCertificate() && { identity: "-", hardenedRuntime: false }),
      },
    },
  });
  rmSync(staged, { recursive: true });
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
}
