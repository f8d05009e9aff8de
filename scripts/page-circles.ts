// Fails when pages of the window import each other, also by way of a third: one of them could not be changed alone.
import { globSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";

const root = "app/product";
const SHOWN = 5;

/** A page is a folder. The entry and the shell have floors, which the linter holds. */
const pageOf = (file: string) => /^([^/]+)\//.exec(relative(root, file))?.[1];

const imports = new Map<string, Map<string, string[]>>();
for (const file of globSync(`${root}/*/**/*.{ts,vue}`, { exclude: [`${root}/shell/**`, "**/*.test.ts"] })) {
  for (const [, path] of readFileSync(file, "utf8").matchAll(/["'](\.\.\/[^"'\n]+\.(?:ts|vue))["']/g)) {
    const target = join(dirname(file), path!);
    const [from, to] = [pageOf(file)!, pageOf(target)];
    if (!to || to === from || to === "shell" || to === "..") continue;
    const targets = imports.get(from) ?? new Map<string, string[]>();
    imports.set(from, targets.set(to, [...(targets.get(to) ?? []), `${file} imports ${target}`]));
  }
}

function reaches(from: string, wanted: string, seen = new Set<string>()): boolean {
  if (seen.has(from)) return false;
  seen.add(from);
  const next = [...(imports.get(from)?.keys() ?? [])];
  return next.includes(wanted) || next.some((page) => reaches(page, wanted, seen));
}

for (const [from, targets] of imports) {
  for (const [to, places] of targets) {
    if (!reaches(to, from)) continue;
    console.error(`${from}/ and ${to}/ depend on each other:\n  ${places.slice(0, SHOWN).join("\n  ")}`);
    process.exitCode = 1;
  }
}
