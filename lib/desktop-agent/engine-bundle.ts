import { readdirSync, statSync } from "node:fs";
import { extname, join } from "node:path";

const SOURCE_FOLDERS = ["lib", "shared"];
const SOURCE_EXTENSIONS = [".ts", ".js", ".mjs", ".cjs", ".json", ".md", ".sh"];

/** Whether the program that every engine process runs is there. The message is for the person. */
export type EngineBundle = {
  state: "missing" | "stale" | "ready";
  enginePath: string;
  builtAt: number | null;
  message: string;
};

/** Looks at the engine's program, and in a source checkout also at whether its sources are newer. */
export function inspectBundle(enginePath: string, repoRoot: string | null): EngineBundle {
  const builtAt = statSync(enginePath, { throwIfNoEntry: false })?.mtimeMs ?? null;
  const bundle = { enginePath, builtAt };
  if (builtAt === null)
    return {
      ...bundle,
      state: "missing",
      message: "The local engine is not built. Run `npm run build`, then check again.",
    };
  if (repoRoot !== null && SOURCE_FOLDERS.some((folder) => newestSource(join(repoRoot, folder)) > builtAt))
    return {
      ...bundle,
      state: "stale",
      message:
        "The local engine bundle is older than the lib/ and shared/ sources. Run `npm run build` and runs use the current code.",
    };
  return { ...bundle, state: "ready", message: "The local engine is built." };
}

/** When a source file of the folder last changed, 0 without any. What cannot be read does not count. */
function newestSource(folder: string): number {
  try {
    const times = readdirSync(folder, { withFileTypes: true }).map((entry) => {
      const path = join(folder, entry.name);
      if (entry.name.startsWith(".") || entry.name === "node_modules") return 0;
      if (entry.isDirectory()) return newestSource(path);
      return isSource(entry.name) ? (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) : 0;
    });
    return Math.max(0, ...times);
  } catch {
    return 0;
  }
}

function isSource(name: string): boolean {
  return SOURCE_EXTENSIONS.includes(extname(name)) && !name.includes(".test.") && !name.includes(".spec.");
}
