/*
 * Checks how the default options find the engine and the checkout, from the controller's path, the
 * environment and the resources folder. The cases build on each other in one temporary folder.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { defaultExecutionOptions } from "./options.ts";

test("the engine lies in the installed build's resources, in the checkout's build, or where the developer says", async () => {
  const root = await temporaryFolder();
  const built = join(root, "dist/controller/main.js");
  const engineDir = join(root, "dist/node-engine");
  const named = { TARN_LOCAL_ENGINE_DIR: "/engine" };
  expect(defaultExecutionOptions(built, {})).toMatchObject({ engineDir, repoRoot: null });
  // The resources folder wins over the engine folder named in the environment.
  expect(defaultExecutionOptions(built, named, "/resources")).toMatchObject({
    engineDir: "/resources/node-engine",
    repoRoot: null,
  });

  const published = { TARN_LOCAL_IMAGE_REPOSITORY: "registry.example/sandboxes" };
  expect(defaultExecutionOptions(built, published).imageRepository).toBe("registry.example/sandboxes");

  // These two folders are what makes the root count as a checkout, so they are created after the
  // cases that expect none. Built file and source lie two levels deep and lead to the same root.
  for (const folder of ["lib", "src/controller"]) await mkdir(join(root, folder), { recursive: true });
  const source = join(root, "src/controller/main.ts");
  for (const file of [built, source])
    expect(defaultExecutionOptions(file, {})).toMatchObject({ engineDir, repoRoot: root });
  expect(defaultExecutionOptions(source, named)).toMatchObject({ engineDir: "/engine", repoRoot: root });
});
