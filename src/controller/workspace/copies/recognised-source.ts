import { join } from "node:path";
import { mapConcurrent } from "../../base/paths.ts";
import { mapRepositories } from "../folders/layout.ts";
import { commitOf } from "../git/branch-standing.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { probeApplySide } from "./apply-probe.ts";

const MOST_COMPARED_FILES = 200;

/**
 * Whether a folder is recognisably the project that a copy started from, such as a fresh clone or a restored backup: it
 * has the commits or, without Git, at least half of the files as they were.
 */
export async function isRecognisedSource(root: string, checkpoint: Checkpoint): Promise<boolean> {
  const repos = [{ dir: "", ...checkpoint }, ...checkpoint.repos].filter(({ head }) => head !== PLAIN_FOLDER);
  if (repos.length > 0) {
    const commits = await mapRepositories(repos, ({ dir, head }) => commitOf(join(root, dir), head));
    return commits.every((commit) => commit !== null);
  }
  const files = Object.entries(checkpoint.files);
  const step = Math.ceil(files.length / MOST_COMPARED_FILES);
  const compared = files.filter((_, index) => index % step === 0);
  const same = await mapConcurrent(compared, 4, async ([path, version]) => {
    const found = await probeApplySide(root, path).catch(() => null);
    return found?.state === "file" && found.hash === version?.hash;
  });
  return compared.length > 0 && same.filter(Boolean).length * 2 >= compared.length;
}
