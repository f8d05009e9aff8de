/*
 * Starts a scripted sandbox whose apps file and read problems exceed the limits of a status, and
 * checks that the result still parses and is cut to the expected sizes.
 */
import { expect, test } from "vitest";
import { environmentStatusSchema } from "#ipc/environment.ts";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";

const count = (length: number, item: (index: number) => string) => Array.from({ length }, (_, i) => item(i)).join("");

test("a status reaches the window however much its apps files declare", async () => {
  const long = "x".repeat(1_200);
  const services = count(70, (i) => `  s${i}${"y".repeat(60)}: {image: "${"i".repeat(600)}"}\n`);
  const apps = count(65, (i) => `  app${i}: {port: ${3_000 + i}, setup: [build], startup: [serve]}\n`);
  const idle = count(70, (i) => `  idle${i}: {setup: [build]}\n`);
  const secrets = count(210, (i) => `KEY_${i}: null, `);
  const text = `secrets: {${secrets}}\nservices:\n${services}apps:\n${apps}${idle}`;
  const { deps, engine } = scriptedSandbox(text);
  const { readConfig } = deps.sandboxes;
  // Wraps the scripted reader to add an overlong path and 25 problems to each good read; a failed
  // read passes through unchanged.
  deps.sandboxes.readConfig = async (id) => {
    const read = await readConfig(id);
    if (!read.ok) return read;
    const problem = { ok: false, reason: "invalid", path: null, message: long } as const;
    const problems = Array.from({ length: 25 }, (_, i) => ({ ...problem, dir: `repo${i}` }));
    return { ...read, path: long, problems };
  };
  // The parse throws when the record does not fit the schema, so reaching the next line is already
  // half of the test.
  const status = environmentStatusSchema.parse(await engine.start(THREAD));
  if (status.state !== "ready") throw new Error(JSON.stringify(status));
  const { apps: shown, setupUnits, services: running, warnings } = status;
  expect([shown.length, status.idle.length, running.length, setupUnits?.length]).toEqual([64, 64, 64, 65]);
  expect(warnings).toHaveLength(20);
  // "repo0: " takes 7 characters and the ellipsis 1, so with 992 of the 1,200 x's the warning is
  // exactly 1,000 long.
  expect(warnings?.[0]).toMatch(/^repo0: x{992}…$/);
  expect(status.secrets).toHaveLength(200);
});
