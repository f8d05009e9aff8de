import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import { caselessDisk } from "#test/caseless-disk.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryController } from "#test/temporary-controller.ts";

vi.mock("node:fs/promises", async (original) => {
  const actual = await original<typeof import("node:fs/promises")>();
  return { ...actual, realpath: async (path: string) => asWritten(await actual.realpath(path)) };
});

/** Names as they are written on the disk, which is what a Mac resolves a path to. */
function asWritten(path: string): string {
  if (path === dirname(path)) return path;
  const folder = asWritten(dirname(path));
  const name = path.slice(dirname(path).length).replace("/", "");
  return join(folder, readdirSync(folder).find((entry) => entry.toLowerCase() === name.toLowerCase()) ?? name);
}

describeWith("a disk that ignores letter case", "on a Mac's disk", () => {
  test("a project goes on when its folder is respelled", async () => {
    const disk = await caselessDisk();
    const folder = join(disk, "Shop");
    await mkdir(folder);
    await writeFile(join(folder, "main.ts"), "start();");
    const controller = await temporaryController();
    const { id } = await controller.grantFolder(folder);
    const start = async () => {
      const threadId = randomUUID();
      await controller.startThread({ threadId, projectId: id, intent: { prompt: "Go" } });
      return controller.prepareWorkspace(threadId);
    };
    const { threadId } = await start();

    const respelled = join(disk, "shop");
    await rename(folder, respelled);
    expect(await readFile(join((await start()).hostPath, "main.ts"), "utf8")).toBe("start();");
    expect(await controller.deliveryOperation(threadId, ({ root }) => root)).toBe(respelled);
    expect(controller.projects.grant(id)).toMatchObject({ hostPath: respelled, revision: 1 });

    await rename(respelled, folder);
    expect(await controller.grantFolder(folder)).toMatchObject({ id, grant: { hostPath: folder, revision: 1 } });
  });

  test("a project is taken along to a folder that the dialog spells otherwise than the disk", async () => {
    const disk = await caselessDisk();
    for (const name of ["Old", "New"]) await mkdir(join(disk, name));
    const controller = await temporaryController();
    const { id } = await controller.grantFolder(join(disk, "Old"));
    const { identity } = await controller.inspectFolder(join(disk, "New"));
    const { grant } = await controller.reconnectProject(id, join(disk, "NEW"), identity!);
    expect(grant.hostPath).toBe(join(disk, "New"));
  });
});
