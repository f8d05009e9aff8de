import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";

export const engineScratchDir = (dataDir: string): string => join(dataDir, "engine-scratch");

/** Makes the folder for what engines put down while they work. Only the person can read it. */
export function ensureEngineScratchDir(dataDir: string): string {
  const folder = engineScratchDir(dataDir);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  chmodSync(folder, 0o700);
  return folder;
}

/** The source checkout, when the package that drives the capture browser is installed there. */
export function resolveCapturePlaywrightDir(repoRoot: string | null): string | null {
  return repoRoot !== null && existsSync(join(repoRoot, "node_modules/playwright-core")) ? repoRoot : null;
}
