// Fails when folders that stand side by side import each other, also by way of a third (one of them could not be
// changed alone), and when a folder of the controller imports from a floor above its own.
import { globSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";

interface Area {
  root: string;
  /** Folders that have floors of their own, which the linter holds. */
  apart?: string[];
  /** From the ground up. Without floors all folders stand side by side. */
  floors?: string[][];
}

const areas: Area[] = [
  { root: "app/product", apart: ["shell"] },
  {
    root: "src/controller",
    floors: [
      ["base"],
      ["workspace", "storage", "facade", "secrets", "pricing", "templates", "mcp", "wiki", "artifacts", "backups"],
      [
        "execution",
        "thread-mcp",
        "classifier",
        "providers",
        "runtime",
        "database",
        "delivery",
        "github",
        "video",
        "streams",
      ],
      ["operations", "process", "main.ts", "maintenance.ts"],
    ],
  },
];
const SHOWN = 5;

for (const { root, apart = [], floors } of areas) {
  const folderOf = (file: string) => relative(root, file).split("/")[0]!;
  const floorOf = (folder: string) => floors?.findIndex((floor) => floor.includes(folder)) ?? 0;

  const imports = new Map<string, Map<string, string[]>>();
  for (const file of globSync(`${root}/**/*.{ts,vue}`, { exclude: ["**/*.test.ts"] })) {
    const from = folderOf(file);
    // The window's entry knows every page; the controller's is on its highest floor.
    if (apart.includes(from) || (!floors && from.includes("."))) continue;
    if (floorOf(from) < 0) complain(`${root}/${from} stands on no floor: give it one in ${import.meta.filename}`);
    for (const [, path] of readFileSync(file, "utf8").matchAll(/["'](\.\.?\/[^"'\n]+\.(?:ts|vue))["']/g)) {
      const target = join(dirname(file), path!);
      const to = folderOf(target);
      if (to === from || to === ".." || apart.includes(to)) continue;
      const targets = imports.get(from) ?? new Map<string, string[]>();
      imports.set(from, targets.set(to, [...(targets.get(to) ?? []), `${file} imports ${target}`]));
    }
  }

  const reaches = (from: string, wanted: string, seen = new Set<string>()): boolean => {
    if (seen.has(from)) return false;
    seen.add(from);
    const next = [...(imports.get(from)?.keys() ?? [])];
    return next.includes(wanted) || next.some((folder) => reaches(folder, wanted, seen));
  };

  for (const [from, targets] of imports) {
    for (const [to, places] of targets) {
      const shown = places.slice(0, SHOWN).join("\n  ");
      if (floorOf(to) > floorOf(from)) complain(`${from}/ imports from a floor above its own:\n  ${shown}`);
      else if (reaches(to, from)) complain(`${from}/ and ${to}/ depend on each other:\n  ${shown}`);
    }
  }
}

function complain(sentence: string): void {
  console.error(sentence);
  process.exitCode = 1;
}
