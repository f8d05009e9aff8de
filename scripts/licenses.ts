import { existsSync, globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { root } from "./build.ts";

/** Parts of them are in the window, though only building it needs them. */
const BUILT_IN = ["tailwindcss", "vite", "mdast-util-math", "electron"];

type Locked = { version: string; license?: string; dev?: boolean };

/**
 * The licences of all packages that the application may hold parts of, most of which ask to come along. What several say
 * in the same words stands once.
 */
export function licenses(): string {
  const lock: { packages: Record<string, Locked> } = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8"));
  const byText = new Map<string, string[]>();
  for (const [path, { version, license = "no licence named", dev }] of Object.entries(lock.packages)) {
    const name = path.slice(path.lastIndexOf("node_modules/") + "node_modules/".length);
    if (path === "" || (dev && !BUILT_IN.includes(name)) || !existsSync(join(root, path))) continue;
    const files = globSync("{LICEN[CS]E,[Ll]icen[cs]e,COPYING,NOTICE}*", {
      cwd: join(root, path),
      withFileTypes: true,
    });
    const texts = files
      .filter((file) => file.isFile())
      .map((file) => readFileSync(join(file.parentPath, file.name), "utf8").trim());
    const text = texts.join("\n\n") || `${license} (The package brings no text of it.)`;
    byText.set(text, [...(byText.get(text) ?? []), `${name} ${version}`]);
  }
  return [...byText].map(([text, names]) => `${names.join(", ")}\n\n${text}\n`).join(`\n${"-".repeat(80)}\n\n`);
}
