// Builds the application into dist/: only the parts whose sources changed since they were last built.
import { createHash } from "node:crypto";
import { cpSync, globSync, mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type InputOptions, type OutputOptions, rolldown } from "rolldown";
import sharp from "sharp";
import { build as buildWindow } from "vite";
import { bundleEngine } from "./bundle-engine.ts";
import { copyPromptTexts, copySandboxFiles, promptTexts, sandboxFiles } from "./prompt-texts.ts";

export const root = fileURLToPath(new URL("..", import.meta.url));
export const dist = join(root, "dist");

/** How long files of earlier builds stay: an application that still runs may load more of its own. */
export const KEEP_MS = 7 * 24 * 60 * 60 * 1_000;

type Part = { sources: string[]; build(dist: string): Promise<void> };

/** Packages with native code, and the desktop shell, are loaded from where they are installed. */
const external = [/^node:/, "electron", "sharp", "bufferutil", "utf-8-validate"];

/** By the folders that they fill. */
const parts: Record<string, Part> = {
  main: {
    sources: [
      "src/{main,platform,shared}/**/*.ts",
      "lib/**/*.{ts,json}",
      "shared/**/*.{ts,json}",
      "app/{icon,tray}.svg",
    ],
    async build(dist) {
      await bundle({ input: "src/main/main.ts", platform: "node" }, { dir: join(dist, "main"), format: "esm" });
      // Neither the Dock nor the menu bar takes a drawing.
      await sharp(join(root, "app/icon.svg")).toFile(join(dist, "icon.png"));
      for (const [name, width] of [
        ["trayTemplate.png", 18],
        ["trayTemplate@2x.png", 36],
      ] as const) {
        await sharp(join(root, "app/tray.svg")).resize(width).toFile(join(dist, name));
      }
    },
  },
  controller: {
    sources: [
      "src/{controller,platform,shared}/**/*.ts",
      "{lib,shared,packages,services}/**/*.{ts,json}",
      promptTexts,
      sandboxFiles,
    ],
    async build(dist) {
      const dir = join(dist, "controller");
      const input = ["src/controller/main.ts", "src/controller/maintenance.ts"];
      await bundle({ input, platform: "node" }, { dir, format: "esm" });
      copyPromptTexts(dir);
      copySandboxFiles(dir);
    },
  },
  "node-engine": {
    sources: ["{lib,shared}/**/*", "scripts/{bundle-engine,prompt-texts}.ts"],
    build: (dist) => bundleEngine(join(dist, "node-engine")),
  },
  bridge: {
    sources: ["src/{window-bridge,platform,shared}/**/*.ts", "shared/**/*.ts"],
    async build(dist) {
      const page = { platform: "browser" as const, external: [] };
      await bundle(
        { input: "src/window-bridge/loopback.ts", ...page },
        { file: join(dist, "bridge/loopback.js"), format: "iife" },
      );
      // A sandboxed page loads a single CommonJS file and nothing beside it.
      await bundle(
        { input: "src/window-bridge/electron.ts", ...page, external: ["electron"] },
        { file: join(dist, "bridge/electron.cjs"), format: "cjs" },
      );
    },
  },
  "preview-bridge": {
    sources: ["preview-bridge/**/*.ts", "shared/**/*.ts"],
    build: (dist) => buildPreviewBridge(join(dist, "preview-bridge")),
  },
  "artifact-viewer": {
    sources: ["app/artifact-viewer/**/*", "app/kit/tokens.css", "lib/web-artifacts/*.ts"],
    build: (dist) => buildArtifactViewer(join(dist, "artifact-viewer")),
  },
  renderer: {
    sources: ["app/**/*", "src/shared/**/*.ts", "shared/**/*.ts", "vite.config.ts", "scripts/frame-runtime.ts"],
    async build(dist) {
      const build = { emptyOutDir: false, outDir: join(dist, "renderer") };
      await buildWindow({ configFile: join(root, "vite.config.ts"), logLevel: "warn", build });
    },
  },
};

/** A previewed page loads a single classic script, and another one as soon as a picture of it is wanted. */
export async function buildPreviewBridge(folder: string): Promise<void> {
  const output = { file: join(folder, "main.js"), format: "iife", minify: true, sourcemap: false } as const;
  await bundle({ input: "preview-bridge/main.ts", platform: "browser", external: [] }, output);
  cpSync(join(root, "node_modules/@zumer/snapdom/dist/snapdom.js"), join(folder, "snapdom.js"));
}

/** The controller puts these into the pages that it answers with. */
async function buildArtifactViewer(folder: string): Promise<void> {
  const sources = join(root, "app/artifact-viewer");
  for (const [name, entry] of Object.entries({
    viewer: "viewer/main.ts",
    bridge: "in-artifact/bridge.ts",
    diagrams: "in-artifact/diagrams.ts",
  })) {
    const output = { file: join(folder, `${name}.js`), format: "iife", minify: true, sourcemap: false } as const;
    await bundle({ input: join(sources, entry), platform: "browser", external: [] }, output);
  }
  const styles = [join(root, "app/kit/tokens.css"), join(sources, "viewer.css")];
  writeFileSync(join(folder, "viewer.css"), styles.map((file) => readFileSync(file, "utf8")).join("\n"));
}

async function bundle(input: InputOptions, output: OutputOptions): Promise<void> {
  const bundler = await rolldown({ cwd: root, external, logLevel: "warn", tsconfig: false, ...input });
  await bundler.write({ sourcemap: true, ...output });
  await bundler.close();
}

function fingerprint({ sources }: Part): string {
  const hash = createHash("sha256").update(readFileSync(join(root, "package-lock.json")));
  for (const file of globSync([...sources, "scripts/build.ts"], { cwd: root }).sort()) {
    const status = statSync(join(root, file));
    if (status.isFile() && !file.endsWith(".test.ts")) hash.update(`${file}\0${status.size}\0${status.mtimeMs}\n`);
  }
  return hash.digest("hex");
}

/** Tells the window's sources as they are now from all others. */
export const windowFingerprint = () => fingerprint(parts["renderer"]!);

/** Brings dist/ up to date, or another folder like it. */
export async function build(into = dist): Promise<void> {
  mkdirSync(into, { recursive: true });
  await Promise.all(
    Object.entries(parts).map(async ([name, part]) => {
      const stamp = join(into, `.${name}`);
      const current = fingerprint(part);
      if (readOr(stamp) === current) return;
      rmSync(stamp, { force: true });
      await part.build(into);
      removeOutdated(join(into, name));
      writeFileSync(stamp, current);
    }),
  );
}

function removeOutdated(folder: string): void {
  for (const name of globSync("**/*.*", { cwd: folder })) {
    const file = join(folder, name);
    if (Date.now() - statSync(file).mtimeMs > KEEP_MS) rmSync(file);
  }
}

function readOr(path: string): string | null {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return null;
  }
}

if (import.meta.main) await build();
