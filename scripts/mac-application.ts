/*
 * Turns a folder of built files into a Mac application with electron-builder. `makeMacApplication`
 * first writes the manifest and the icon that the packer reads, then packs with settings that the
 * development shell and the released application share; what differs between them comes in as
 * `config`. The cache folder carries a hash of the checkout's path, so that two checkouts don't
 * overwrite each other's applications.
 */
import { hash } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { Arch, type Configuration, Platform, build as pack } from "electron-builder";
import { THREAD_LINK_SCHEME } from "../shared/links/thread-link.ts";
import { root } from "./build.ts";
import { writeMacIcon } from "./mac-icon.ts";

/**
 * Spelled like the members of electron-builder's `Arch`, where `makeMacApplication` looks them up.
 */
export type Processor = "arm64" | "x64";

type MacApplicationOptions = {
  /** The folder with the application's own files. */
  application: string;
  output: string;
  processors: readonly Processor[];
  target: "dir" | "zip";
  config: Configuration;
};

/** Where this checkout's applications are made. A Mac signs none in a folder that iCloud keeps in step. */
export const macCache = join(homedir(), "Library/Caches/local.tarnwick.development", hash("sha256", root).slice(0, 16));

const read = (path: string) => JSON.parse(readFileSync(join(root, path), "utf8"));
/**
 * The version that is installed, not the range that package.json allows.
 */
export const versionOf = (name: string): string => read(`node_modules/${name}/package.json`).version;

/** Gives the desktop shell Tarnwick's name, icon and links, and the files that it starts. */
export async function makeMacApplication(options: MacApplicationOptions): Promise<void> {
  const { application, output, processors, target, config } = options;
  mkdirSync(application, { recursive: true });
  const { name, version, description, main } = read("package.json");
  // Dependencies are left out, so the packer finds none to collect. As a `module`, the main file
  // may use `await` at its top level, as the development shell's does.
  const manifest = { name, version, description, main, type: "module" };
  writeFileSync(join(application, "package.json"), JSON.stringify(manifest));
  // Beside the folder and not in it, so that it isn't packed as one of the application's files.
  const icon = join(application, "../icon.icns");
  await writeMacIcon(join(root, "app/icon.svg"), icon);
  // Settings in `config` replace those before them, but its `mac` part is merged by itself: a
  // caller that only sets `identity` keeps the icon, category and usage texts.
  await pack({
    projectDir: application,
    publish: "never",
    targets: Platform.MAC.createTarget(target, ...processors.map((processor) => Arch[processor])),
    config: {
      productName: "Tarnwick",
      electronVersion: versionOf("electron"),
      directories: { output },
      npmRebuild: false,
      protocols: { name: "Tarnwick thread", schemes: [THREAD_LINK_SCHEME], role: "Viewer" },
      ...config,
      mac: {
        category: "public.app-category.developer-tools",
        icon,
        extendInfo: {
          NSLocalNetworkUsageDescription: "Tarnwick asks model servers and tools on your other computers.",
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
        ...config.mac,
      },
    },
  });
}
