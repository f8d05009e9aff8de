import { outliveTerminal } from "./outlive-terminal.ts";
import type { Platform } from "./types.ts";

/** The desktop that this process runs on: the shell when the shell started it, else Chromium windows over loopback. */
export async function openPlatform(options: { appDir: string; version: string }): Promise<Platform> {
  outliveTerminal();
  if (process.versions["electron"]) {
    const { createElectronPlatform } = await import("./electron/platform.ts");
    return createElectronPlatform(options);
  }
  const { createLoopbackPlatform } = await import("./loopback/platform.ts");
  return createLoopbackPlatform({ ...options, argv: process.argv.slice(2), env: process.env });
}
