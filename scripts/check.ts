// Format, lint, floors, circles of folders and types, side by side. `--fix` formats and repairs what can be repaired.
import { spawn } from "node:child_process";

/**
 * Only Biome gets `--write` for it; the type checks and the search for circles run the same either
 * way.
 */
const fix = process.argv.includes("--fix");
const bin = "node_modules/.bin";
const native = "node_modules/typescript-native/bin/tsc";

/**
 * The names head the output of a failed check and make up the last line. The paths are relative,
 * so this has to run from the root of the repository.
 */
const checks: Record<string, string[]> = {
  "format, lint and floors": [`${bin}/biome`, "check", ...(fix ? ["--write"] : []), "--max-diagnostics=40", "."],
  "folders apart": [process.execPath, "scripts/folder-circles.ts"],
  "types of the programs": [native, "-p", "tsconfig.json"],
  "types of what every process shares": [native, "-p", "shared"],
  "types of the window": [`${bin}/vue-tsc`, "-p", "app"],
};

function run(command: string[]): Promise<{ ok: boolean; output: string }> {
  // A check that fails or can't start still resolves, because a rejection would end `Promise.all`
  // early and lose what the other checks found.
  return new Promise((resolve) => {
    const child = spawn(command[0]!, command.slice(1), { stdio: ["ignore", "pipe", "pipe"] });
    let output = "";
    child.stdout.on("data", (chunk) => (output += chunk));
    child.stderr.on("data", (chunk) => (output += chunk));
    child.on("error", (error) => resolve({ ok: false, output: error.message }));
    // A check that a signal ended has the code null and so counts as failed.
    child.on("close", (code) => resolve({ ok: code === 0, output }));
  });
}

const results = await Promise.all(
  Object.entries(checks).map(async ([name, command]) => ({ name, ...(await run(command)) })),
);
for (const { name, ok, output } of results) {
  if (!ok) console.error(`\n${name}:\n${output.trim()}`);
}
const failed = results.filter((result) => !result.ok);
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.map((result) => result.name).join("; ")}`);
  process.exitCode = 1;
}
