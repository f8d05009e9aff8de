/*
 * Takes one data folder through three controllers in turn: the first prepares a thread's copy, the
 * second answers for the project's apps through the window's API, and the third shows what became
 * of the copy's own apps.yml. Each is closed before the next opens the folder, so what passes from
 * one to the next is what lies on disk.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startController } from "#test/controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Controller } from "../../controller/facade/controller.ts";
import { createControllerApi } from "./controller-api.ts";

const ABOUT = { viewerName: "Ada", platform: "darwin", appVersion: "1.2.3" };

test("a window learns what a project runs, and a copy keeps the apps file that an earlier version left in it", async () => {
  const dataDir = await temporaryFolder();
  const folder = await temporaryFolder();
  await writeFile(
    join(folder, "apps.yml"),
    "apps: {web: {port: 3000}, odd: {port: 70000}}\nservices: {db: {image: postgres}}",
  );

  const earlier = await Controller.open(dataDir);
  const { id: projectId } = await earlier.grantFolder(folder);
  const { thread } = await earlier.startThread({ threadId: randomUUID(), projectId, intent: { prompt: "Go" } });
  const { id: workspaceId, hostPath } = await earlier.prepareWorkspace(thread.id);
  await writeFile(join(hostPath, "apps.yml"), "apps: {mine: {}}");
  // Deleted just before closing, so the next controller to open this data finds nothing stored
  // under the key.
  earlier.database.sqlite.exec("DELETE FROM settings WHERE key = 'environment-config.copy-import'");
  await earlier.close();

  {
    await using controller = await startController(dataDir);
    const worker = {
      request: controller.request.bind(controller),
      send() {},
      close: async () => {},
    };
    const api = createControllerApi(worker, ABOUT);
    // A port above 65535 cannot exist in TCP, so odd keeps its place in the list but its 70000
    // becomes null.
    expect(await api["projects.appsYaml"]({ projectId })).toEqual({
      state: "found",
      path: "apps.yml",
      apps: [
        { name: "web", port: 3000 },
        { name: "odd", port: null },
      ],
      services: ["db"],
    });
    expect(await controller.close()).toEqual([]);
  }

  const later = await Controller.open(dataDir);
  // The stored text is the copy's, not the project's.
  expect([...later.environmentConfigs.overrides(workspaceId)]).toEqual([["", "apps: {mine: {}}"]]);
  const { configs } = await later.workspaceEnvironmentConfig(workspaceId);
  expect(configs).toMatchObject([{ configScope: "workspace", divergesFromProject: true }]);
  await later.close();
});
