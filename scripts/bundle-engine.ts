import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";
import { copyToolFiles } from "../lib/agent-engines/host-tool-files.ts";
import { copyPromptTexts } from "./prompt-texts.ts";

const root = fileURLToPath(new URL("..", import.meta.url));

/** The programs that engines are, or start, by the names of their files. */
const programs = {
  engine: "lib/agent-engines/engine/main.ts",
  "thread-mcp": "lib/mcp/servers/thread-mcp.ts",
  "local-mcp-relay": "lib/mcp/servers/local-mcp-relay.ts",
};

/** Bundles them into a folder. They run outside the application, so everything that they import is inside. */
export async function bundleEngine(folder: string): Promise<void> {
  const bundler = await rolldown({
    cwd: root,
    input: programs,
    platform: "node",
    external: /^node:/,
    tsconfig: false,
    logLevel: "warn",
    // What one engine loads late, another needs at once.
    checks: { ineffectiveDynamicImport: false },
  });
  const names = { entryFileNames: "[name].cjs", chunkFileNames: "[name]-[hash].cjs" };
  await bundler.write({ dir: folder, format: "cjs", sourcemap: true, ...names });
  await bundler.close();
  copyPromptTexts(folder);
  copyToolFiles(join(root, "node_modules"), folder);
}
