import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { rolldown } from "rolldown";
import { createLoopbackPlatform, type LoopbackPlatform } from "../../src/platform/loopback/platform.ts";

const root = join(import.meta.dirname, "../..");

/** A bridge that gives its page the bare link, as `bridge.invoke` and `bridge.posted`. */
const BRIDGE = `import { pageLink } from ${JSON.stringify(join(root, "src/platform/loopback/page.ts"))};
const link = pageLink();
const posted = [];
link.onStreamPort("posted", (data, port) => {
  const entry = { data, heard: [], closed: false, port };
  port?.onMessage((message) => entry.heard.push(message));
  port?.onClose(() => { entry.closed = true; });
  port?.start();
  posted.push(entry);
});
link.expose("bridge", { invoke: (channel, request) => link.invoke(channel, request), posted });`;

export type PlatformFixture = { folder: string; appDir: string; platform: LoopbackPlatform; close(): Promise<void> };

/** A folder that stands for the built application, with nothing but the small bridge above. */
export async function buildTestApp(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "tarn-platform-"));
  mkdirSync(join(folder, "app/bridge"), { recursive: true });
  const entry = join(folder, "bridge.js");
  writeFileSync(entry, BRIDGE);
  const bundler = await rolldown({ input: entry, platform: "browser", tsconfig: false, logLevel: "silent" });
  await bundler.write({ file: join(folder, "app/bridge/loopback.js"), format: "iife" });
  await bundler.close();
  return folder;
}

/** A platform with its own data, without a screen, whose desktop answers on a test socket. */
export async function openTestPlatform(env: NodeJS.ProcessEnv = {}): Promise<PlatformFixture> {
  const folder = await buildTestApp();
  const appDir = join(folder, "app");
  const platform = await createLoopbackPlatform({
    argv: [],
    appDir,
    version: "1.2.3",
    env: { ...process.env, TARN_LOCAL_HEADLESS: "1", TARN_LOCAL_TEST_SOCKET: join(folder, "test.sock"), ...env },
  });
  platform.setIdentity("Test", join(folder, "data"));
  platform.registerScheme("tarn-local");
  await platform.ready();
  return {
    folder,
    appDir,
    platform,
    async close() {
      await platform.release();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}
