import { globSync, mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { isAlive } from "./is-alive.ts";

const NAME = "tarnwick-tests-";

/**
 * Gives a run of tests a temporary folder of its own, which goes with it: a program that is killed may still write there
 * after its test has cleared up. What a killed run left goes first.
 */
export function setup(): (() => void) | undefined {
  const parent = tmpdir();
  // Each project of the run asks.
  if (parent.includes(NAME)) return;
  for (const left of globSync(join(parent, `${NAME}*`))) {
    if (!isAlive(Number(left.split(NAME)[1]))) remove(left);
  }
  const folder = join(parent, `${NAME}${process.pid}`);
  mkdirSync(folder);
  process.env["TMPDIR"] = folder;
  return () => remove(folder);
}

const remove = (folder: string) => rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
