import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "chrome"];
const MAC_PROGRAMS = [
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
];

/** The browser that shows the windows: the one that TARN_LOCAL_CHROMIUM names, else the first found on this machine. */
export function findChromium(env: NodeJS.ProcessEnv = process.env): string | null {
  const chosen = env["TARN_LOCAL_CHROMIUM"];
  if (chosen) return isProgram(chosen) ? chosen : null;
  const folders = (env["PATH"] ?? "").split(delimiter).filter(Boolean);
  const candidates = [...NAMES.flatMap((name) => folders.map((folder) => join(folder, name))), ...MAC_PROGRAMS];
  return candidates.find(isProgram) ?? null;
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
