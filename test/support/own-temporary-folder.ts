import { globSync, mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeInstallationsSharing } from "./docker-engine.ts";
import { isAlive } from "./is-alive.ts";
import { endEnginesOf } from "./left-engines.ts";

const NAME = "tarnwick-tests-";

/**
 * Gives a run of tests a temporary folder of its own, which goes with it: a program that is killed may still write there
 * after its test has cleared up. What a killed run left goes first, also its containers.
 */
export function setup(): (() => void) | undefined {
  const parent = tmpdir();
  // Each project of the run asks.
  if (parent.includes(NAME)) return;
  removeInstallationsSharing(isLeft);
  globSync(join(parent, `${NAME}*`))
    .filter(isLeft)
    .forEach(remove);
  const folder = join(parent, `${NAME}${process.pid}`);
  mkdirSync(folder);
  process.env["TMPDIR"] = folder;
  return () => remove(folder);
}

/** Whether a path leads into the folder of a run that has ended. */
function isLeft(path: string): boolean {
  const pid = path.split(NAME)[1]?.match(/^\d+/);
  return pid ? !isAlive(Number(pid[0])) : false;
}

function remove(folder: string): void {
  endEnginesOf(folder);
  rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
}
