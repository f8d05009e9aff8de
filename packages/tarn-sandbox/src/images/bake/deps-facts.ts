import type { Effects, EffectsSource } from "./setup-effects.ts";
import { byName, effectsOf, foldersAbove } from "./setup-effects.ts";

const MARK = ".repo";

/** What a repository's setup did to files that no image carries. */
export type DepsStepFacts = {
  /** By path, before the setup and after it. */
  before: Map<string, string>;
  after: Map<string, string>;
  /** The project's files whose content is another now. */
  changed: Set<string>;
};

export type DepsFacts = {
  /** The folders of the repositories that are set up, "." for the root. */
  done: Set<string>;
  /** By the name of the repository's runner. */
  steps: Map<string, DepsStepFacts>;
};

/** The folder that proves a repository's setup. The root is ".". */
export function setupMarkOf(dir: string): string {
  return dir === "." ? MARK : `${MARK}@${dir}`;
}

/** Reads what an image tells of the setups in its build. */
export function parseDepsFacts(text: string): DepsFacts {
  const tokens = text.split("\0");
  const facts: DepsFacts = { done: new Set(), steps: new Map() };
  let at = 0;
  const next = () => tokens[at++] ?? "";
  for (let kind = next(); kind !== ""; kind = next()) {
    const name = next();
    if (kind === "done") {
      facts.done.add(name === MARK ? "." : name.slice(MARK.length + 1));
      continue;
    }
    const step = facts.steps.get(name) ?? { before: new Map(), after: new Map(), changed: new Set() };
    facts.steps.set(name, step);
    for (let record = next(); record !== ""; record = next()) {
      if (kind === "changed") step.changed.add(record);
      else if (kind === "before" || kind === "after") {
        const [path, state] = entryOf(record, next());
        step[kind].set(path, state);
      }
    }
  }
  return facts;
}

/** The same states as those of a folder on this machine, but for the unit of time. */
function entryOf(record: string, target: string): [path: string, state: string] {
  const [, type, size, time, mode, path] = /^(.) (\S+) (\S+) (\S+) \.\/(.*)$/s.exec(record) ?? [];
  if (path === undefined) throw new Error("An image tells of its setups in a way that nobody knows.");
  if (type === "d") return [path, "dir"];
  if (type === "l") return [path, `link:${target}`];
  return [path, type === "f" ? `file:${size}:${Number.parseInt(mode!, 8)}:${time}` : `other:${type}`];
}

/** What a setup changed that no image carries. */
export async function depsStepLeftOut(
  step: DepsStepFacts,
  projectFiles: readonly string[],
  hashes: ReadonlyMap<string, string | null>,
): Promise<string[]> {
  const { leftOut }: Effects = await effectsOf(listingSource(step), projectFiles, { manifest: step.before, hashes });
  const isProject = new Set(projectFiles);
  return [...new Set([...leftOut, ...[...step.changed].filter((path) => isProject.has(path))])];
}

function listingSource({ after, changed }: DepsStepFacts): EffectsSource {
  const folders = foldersAbove(after.keys());
  for (const [path, state] of after) if (state === "dir") folders.add(path);
  const entries = Map.groupBy(new Set([...folders, ...after.keys()]), (path) =>
    path.slice(0, Math.max(0, path.lastIndexOf("/"))),
  );
  return {
    async entries(folder) {
      const found = (entries.get(folder) ?? []).map((path) => ({
        name: path.slice(path.lastIndexOf("/") + 1),
        isFolder: folders.has(path),
      }));
      return found.sort(byName);
    },
    state: async (path) => after.get(path) ?? (folders.has(path) ? "dir" : "missing"),
    holds: async (path) => after.has(path) && !changed.has(path),
  };
}
