/*
 * Checks that reclaiming an archived thread frees its files and its Docker volumes, and leaves
 * those of another thread alone. usedThreads first fills a data folder by running the controller
 * and the container runtime inside the test, and closes both again. The application is then
 * started on that folder, and the test goes through the storage page and answers the native
 * dialogs over a socket. The same socket serves after the application has replaced itself with a
 * new process.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "#test/application.ts";
import { attachToWindows, onDesktop } from "#test/desktop-tester.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { addProject } from "#test/projects.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ContainerRuntime } from "../../src/controller/execution/sandboxes/container-runtime.ts";
import { Controller } from "../../src/controller/facade/controller.ts";

/**
 * Written to the project as apps.yml, so that starting a sandbox has a container to run.
 */
const APPS = `services: { cache: { image: "test/redis:7", ports: ["6379"] } }`;

/** Threads whose containers and databases have run, the first of them archived. */
async function usedThreads(dataDir: string, titles: string[]) {
  const controller = await Controller.open(join(dataDir, "controller"));
  const { database, threads, workspaces } = controller;
  const docker = testDocker(database.runtimeInstallationId);
  const folder = join(await temporaryFolder(), "shop");
  await mkdir(folder);
  await writeFile(join(folder, "apps.yml"), APPS);
  const { id: projectId } = await addProject(database, folder);
  // Only the sandboxes are wanted here, so the callbacks do nothing and the engine bundle is
  // simply reported as ready.
  const runtime = new ContainerRuntime({
    controller,
    env: process.env,
    caddyBinary: null,
    engineBundle: () => ({ state: "ready", message: "" }),
    changed() {},
    terminalsClosed() {},
    log() {},
  });
  const copies = [];
  for (const title of titles) {
    const threadId = randomUUID();
    threads.start({ threadId, projectId, intent: { prompt: "Go" }, place: "sandbox" });
    threads.rename(threadId, title);
    // No agent works on these prompts, so their runs are marked as done by hand. There is no
    // condition, because the database holds no other threads than these.
    database.sqlite.exec("UPDATE runs SET status = 'done'");
    await runtime.sandboxes.start(threadId);
    const { hostPath, id } = workspaces.forThread(threadId)!;
    // Four letters a million times are 4,000,000 bytes. Divided by 1,048,576 that is 3.81, which
    // the page shows as 3.8 MB.
    await writeFile(join(hostPath, "hats.txt"), "wool".repeat(1_000_000));
    copies.push({ id, threadId, folder: dirname(hostPath) });
  }
  // The first title is the one that gets archived, so the list must not be empty.
  threads.setArchived(copies[0]!.threadId, true);
  // The runtime works on the controller's data and goes first. All of it has to be closed before
  // the application opens the same folder.
  await runtime.sandboxes.close();
  await runtime.quit({ untilEnded: true });
  await controller.close();
  return { ...docker, copies };
}

describeWith(["Chromium", "a Docker engine"], "the disk", () => {
  test("gets back all that an archived thread keeps, in Docker too, and nothing else", async () => {
    const dataDir = join(await temporaryFolder(), "data");
    await mkdir(dataDir);
    const { copies, docker, installationId } = await usedThreads(dataDir, ["Sell hats", "Sell shoes"]);
    const [hats, shoes] = copies as [(typeof copies)[0], (typeof copies)[0]];
    // Finds volumes by the labels of this installation and of one workspace. The result is text,
    // and empty when there are none.
    const volumesOf = ({ id }: { id: string }) =>
      docker(
        ...["volume", "ls", "-q", "--filter", `label=com.tarn.local.installation=${installationId}`],
        ...["--filter", `label=com.tarn.local.workspace=${id}`],
      );
    const kept = volumesOf(shoes);
    // On a list, toContain compares whole items. Both threads must have volumes now, or their
    // absence later would mean nothing.
    expect([volumesOf(hats), kept]).not.toContain("");

    const socket = join(await temporaryFolder(), "desktop");
    const application = await startApplication({ dataDir, socket });
    // It starts itself anew.
    onTestFinished(async () => void (await onDesktop(socket, { do: "quit" }).catch(() => null)));
    const page = await application.firstPage();
    await page.evaluate(`location.assign("#/settings/storage")`);
    await page.getByRole("region", { name: "Not now" }).getByText("Sell shoes").waitFor();
    const reclaimable = page.getByRole("region", { name: "To reclaim" });
    await reclaimable.getByText(/shop · 3\.8 MB · .+ in Docker/).waitFor();
    const reclaim = reclaimable.getByRole("button", { name: "Reclaim Sell hats" });

    type Dialog = { message: string; detail: string };
    // Gives the latest dialog, or undefined before the first one, in which case the poll goes on.
    const dialog = async () => {
      const { dialogs } = await onDesktop<{ dialogs: Dialog[] }>(socket, { do: "look" });
      return dialogs.at(-1);
    };
    const asked = { message: "Reclaim workspace files for “Sell hats”?", detail: expect.stringContaining("3.8 MB") };
    await reclaim.click();
    await expect.poll(dialog).toMatchObject(asked);
    // Answer 0 declines, and the folder is still there afterwards; answer 1, given to the second
    // question, goes through with it.
    await onDesktop(socket, { do: "answer", with: 0 });
    await reclaim.click();
    await expect.poll(dialog).toMatchObject(asked);
    expect(existsSync(hats.folder)).toBe(true);
    await onDesktop(socket, { do: "answer", with: 1 });
    await expect.poll(dialog).toMatchObject({ message: "Workspace files reclaimed." });
    expect([existsSync(hats.folder), existsSync(shoes.folder)]).toEqual([false, true]);
    // The other thread's listing is compared with the one taken at the beginning, so a lost volume
    // of its own would show.
    expect([volumesOf(hats), volumesOf(shoes)]).toEqual(["", kept]);
    // Closing this last message lets the application exit and start anew, so its successor has to
    // be found through the socket.
    await onDesktop(socket, { do: "answer", with: 0 });
    expect(await application.exited).toBe(0);
    // Until the successor listens the request fails, which is taken as no windows.
    await expect.poll(() => onDesktop<unknown[]>(socket, { do: "windows" }).catch(() => [])).toHaveLength(1);
    const browser = await attachToWindows(socket);
    const pages = () => browser.contexts().flatMap((context) => context.pages());
    await expect.poll(pages).toHaveLength(1);
    const [next] = pages();
    await next!.locator("#app > *").first().waitFor();
    await next!.evaluate(`location.assign("#/settings/storage")`);
    await next!.getByRole("region", { name: "Not now" }).getByText("Sell shoes").waitFor();
    // count() does not wait. The other thread's entry was awaited first, so the list is known to
    // be loaded.
    expect(await next!.getByText("Sell hats").count()).toBe(0);
    await browser.close();
  });
});
