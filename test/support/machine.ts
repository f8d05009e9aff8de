import { spawnSync } from "node:child_process";
import { describe, test } from "vitest";
import { findChromium } from "../../src/platform/loopback/find-chromium.ts";

const TOOLS = {
  Chromium: () => findChromium() !== null,
  "a Docker engine": () => spawnSync("docker", ["info"], { stdio: "ignore", timeout: 10_000 }).status === 0,
};
type Tool = keyof typeof TOOLS;

const found = new Map<Tool, boolean>();

export function has(tool: Tool): boolean {
  const answer = found.get(tool) ?? TOOLS[tool]();
  found.set(tool, answer);
  return answer;
}

/** A group of tests that needs a program of the machine: skipped where it is missing, a failure in CI. */
export function describeWith(tool: Tool, name: string, body: () => void): void {
  if (has(tool)) describe(name, body);
  else if (process.env["CI"])
    test(`${name}: this machine lacks ${tool}`, () => Promise.reject(new Error(`No ${tool}`)));
  else describe.skip(`${name} (lacks ${tool})`, body);
}
