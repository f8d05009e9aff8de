/*
 * Writes an `Electron.app` folder tree in which the executables are empty files and the
 * framework's file holds only the switch bytes. `layOutShell` has `layOutApp` make the main bundle
 * and four helper bundles, then adds the framework and the icon.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Stands before the switches in the desktop shell's program. */
const SWITCHES = Buffer.concat([Buffer.from("dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09"), Buffer.from("101100101")]);

/** Lays out `Electron.app` as the desktop shell has it, without its programs. */
export function layOutShell(folder: string): void {
  const app = join(folder, "Electron.app/Contents");
  layOutApp(app, "Electron");
  // An empty kind gives the plain `Electron Helper.app`. This loop also creates `Frameworks`,
  // which the framework folder below needs, as its `mkdirSync` makes no missing parents.
  for (const kind of ["", " (GPU)", " (Plugin)", " (Renderer)"])
    layOutApp(join(app, `Frameworks/Electron Helper${kind}.app/Contents`), `Electron Helper${kind}`);
  const framework = join(app, "Frameworks/Electron Framework.framework");
  mkdirSync(framework);
  writeFileSync(join(framework, "Electron Framework"), SWITCHES);
  mkdirSync(join(app, "Resources"));
  writeFileSync(join(app, "Resources/electron.icns"), "");
}

function layOutApp(contents: string, name: string): void {
  mkdirSync(join(contents, "MacOS"), { recursive: true });
  writeFileSync(join(contents, "MacOS", name), "", { mode: 0o755 });
  const entries = { CFBundleExecutable: name, CFBundleName: name, CFBundleIconFile: "electron.icns" };
  const keys = Object.entries(entries).map(([key, value]) => `<key>${key}</key><string>${value}</string>`);
  writeFileSync(join(contents, "Info.plist"), `<plist version="1.0"><dict>${keys.join("")}</dict></plist>`);
}
