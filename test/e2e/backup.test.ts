/*
 * Checks backups in two ways. The first test works with controllers directly: ten threads are held
 * in the middle of a run, a backup is exported beside them and restored into a second
 * installation, and the test then looks at both, since the first must go on as if nothing had
 * happened. The second test goes through the settings window, where saving and restoring both end
 * in a restart, so it attaches to a new window after each one. In both, what was there when the
 * backup was made has to come back.
 */
import { randomUUID } from "node:crypto";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import type { WikiIndex } from "#ipc/wiki.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { startApplication } from "#test/application.ts";
import type { RunningController } from "#test/controller.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { attachToWindows, onDesktop } from "#test/desktop-tester.ts";
import { docker, removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { MaintenanceTasks } from "../../src/main/maintenance/maintenance-tasks.ts";
import { ControllerProcess } from "../../src/platform/loopback/controller-process.ts";

const entry = join(import.meta.dirname, "../../src/controller/maintenance.ts");
const { run: runTask } = new MaintenanceTasks(
  () => new ControllerProcess({ entry, args: [], env: process.env, name: "Tarnwick test maintenance" }),
);
const engineId = "codex:gpt-5.5";
const space = { scope: { kind: "org" } };

/** What an agent and its tools leave: links out of the copy, a file of two names, and one that grows all the time. */
const work = (number: string) =>
  `mkdir .venv && ln -s /usr/bin/python3 .venv/python; echo wool >hat-${number}.txt; ln hat-${number}.txt twin.txt; (while sleep 0.01; do echo more; done >growing.log) >/dev/null 2>&1 &`;

describeWith(["Codex and Claude Code", "a Docker engine"], "a backup", () => {
  test("made while ten threads work brings them back elsewhere, where they go on, and touches nothing of the first", async () => {
    const released = Promise.withResolvers<void>();
    const waiting = new Set<string>();
    const { controller, dataDir, folder, projectId, start } = await controllerWithAgents(({ body }) => {
      // The whole request is searched, and it can still hold earlier prompts, so the texts that
      // come later are looked for first.
      const asked = JSON.stringify(body);
      if (asked.includes("Write one git commit message")) return { text: "feat: sell hats" };
      if (asked.includes("Sell the hat")) return { text: "Sold." };
      // One digit is enough for hats 0 to 9; an eleventh thread, with hat 10, would be taken for
      // hat 1.
      const [, number = ""] = /Make hat (\d)/.exec(asked)!;
      // The file name is in the command and not in the prompt, so its absence means that the tool
      // hasn't been called yet. For hat 3, the first request gets the command, and the next one,
      // which holds hat-3.txt, is counted as waiting.
      if (!asked.includes(`hat-${number}.txt`))
        return { tools: [{ tool: "workspace_shell", input: { command: work(number) } }] };
      waiting.add(number);
      return { text: "Made.", until: released.promise };
    });
    onTestFinished(async () => {
      await controller.kill();
      await removeContainersOf(dataDir);
    });
    await createRepository(folder, { "shoes.txt": "leather\n" });
    const page = { ...space, path: "prices", markdown: "# Prices\n\nTen each.\n", operation: "create" };
    const { head: baseRevision } = (await controller.request<WikiIndex>("openWiki", space)).space!;
    expect(await controller.request("saveWiki", { ...page, baseRevision })).toMatchObject({ status: "saved" });
    const file = { projectId, filename: "numbers.csv", mediaType: "text/csv", data: btoa("a,b") };
    const { id: fileId } = await controller.request<{ id: string }>("uploadForumAttachment", file);

    const threads = Array.from({ length: 10 }, () => randomUUID());
    for (const [index, threadId] of threads.entries()) {
      const intent = { prompt: `Make hat ${index}`, engineId, mode: "implementing" };
      await controller.request("startThread", { threadId, projectId, place: "sandbox", intent });
    }
    // From here each of the ten runs has called its tool and hangs on the open promise, so the
    // backup meets growing files and unfinished runs.
    await expect.poll(() => waiting.size).toBe(10);

    const destination = await temporaryFolder();
    const { path } = await runTask({ task: "exportBackup", appVersion: "1", dataDir, destination, isInUse: true });

    // A fresh installation on the same machine, beside the one that goes on working.
    const other = join(await temporaryFolder(), "controller");
    // The new installation is started once, then shut down and killed, so that no controller of it
    // runs while the restore writes into its folder.
    const fresh = await start(other);
    await vi.waitFor(() => fresh.request("maintenanceShutdown"));
    await fresh.kill();
    await runTask({ task: "restoreBackup", dataDir: other, source: path });
    const restored = await start(other);
    onTestFinished(async () => {
      await restored.kill();
      await removeContainersOf(other);
    });

    expect(await restored.request("readWiki", { ...space, path: "prices" })).toMatchObject({ markdown: page.markdown });
    expect(await restored.request("forumAttachment", { id: fileId, metadataOnly: false })).toMatchObject({
      data: file.data,
    });
    // Counts on the newest run standing first: after the new prompt below, index 0 has to be that
    // run and no longer the failed one.
    const lastRun = async (from: RunningController, threadId: string) =>
      (await from.request<{ runs: ConversationRun[] }>("loadConversation", { threadId })).runs[0]!;
    for (const threadId of threads) {
      const { errorMessage, status } = await lastRun(restored, threadId);
      expect([status, errorMessage]).toEqual(["error", expect.stringContaining("A backup was made")]);
    }

    // Device and inode numbers may be larger than a number can hold exactly, so they are read as
    // bigint and sent as strings.
    const { dev, ino } = await lstat(folder, { bigint: true });
    const expected = { device: String(dev), inode: String(ino) };
    await restored.request("reconnectProject", { projectId, path: folder, expected });
    const [threadId = ""] = threads;
    const intent = { prompt: "Sell the hat", engineId, mode: "implementing" };
    await restored.request("submitRun", { runId: randomUUID(), threadId, intent });
    await expect.poll(async () => (await lastRun(restored, threadId)).status).toBe("done");
    const hat = { threadId, filePath: "hat-0.txt" };
    expect(await restored.request("workspaceReadFile", hat)).toMatchObject({ content: "wool\n" });

    const mounts = docker("ps", "--no-trunc", "--format", "{{.Mounts}}").split("\n");
    // Counts the containers that mount something of the first data folder. Ten means that the
    // restore and the new run have taken none of them away.
    expect(mounts.filter((folders) => folders.includes(dataDir))).toHaveLength(10);
    released.resolve();
    for (const threadId of threads)
      await expect.poll(async () => (await lastRun(controller, threadId)).status).toBe("done");
  });
});

describeWith("Chromium", "in the settings", () => {
  test("the person saves a backup, and later goes back to it", async () => {
    // The application is replaced by a new one twice, so it is reached through this socket, and
    // not through the handle of the first start.
    const socket = join(await temporaryFolder(), "desktop");
    const first = await startApplication({ socket });
    // A failed connection counts as not running, which lets the cleanup wait until the application
    // has really gone.
    const isRunning = () => onDesktop(socket, { do: "windows" }).then(Boolean, () => false);
    onTestFinished(async () => {
      await vi.waitFor(() => onDesktop(socket, { do: "quit" }));
      await expect.poll(isRunning).toBe(false);
    });
    const answer = (given: string | number) => onDesktop(socket, { do: "answer", with: given });
    const openDialog = async () => {
      const { dialogs } = await onDesktop<{ dialogs: { message: string; buttons: string[] }[] }>(socket, {
        do: "look",
      });
      expect(dialogs).toHaveLength(1);
      return dialogs[0]!;
    };
    /** Goes through the dialogs until the application starts anew, and gives what the last one said. */
    const restartThrough = async (page: Page, name: string, folder: string): Promise<string> => {
      await page.evaluate(`location.assign("#/settings/backups")`);
      await page.getByRole("button", { name }).click();
      await answer(folder);
      await answer(1);
      const refusal = page.getByRole("alert").waitFor();
      // Either an alert in the page refuses the request or a dialog opens. The wait for the alert
      // yields undefined, so an empty result stands for a refusal and leads to another try.
      const result = await Promise.race([refusal, vi.waitFor(openDialog)]);
      // Listens before the answer is given, as the page may close at once.
      const ended = page.waitForEvent("close");
      if (result) await answer(0);
      // Right after its start the controller is still busy for a moment.
      if (result?.buttons[0] !== "Restart") return restartThrough(page, name, folder);
      // On success no alert came, and this wait fails when the page closes; the handler keeps that
      // from being an unhandled rejection.
      refusal.catch(() => {});
      await ended;
      return result.message;
    };
    const prompts = (page: Page) =>
      page.evaluate<string[]>(
        `tarnLocal.invoke("savedPrompts.list").then(({ value }) => value.map(({ name }) => name))`,
      );
    const add = (page: Page, name: string) =>
      page.evaluate(`tarnLocal.invoke("savedPrompts.create", { name: "${name}", prompt: "Look" })`);
    // Attaching can fail until the new window is there, so the whole sequence is repeated until a
    // page says Connected.
    const nextPage = () =>
      vi.waitFor(async () => {
        const browser = await attachToWindows(socket);
        onTestFinished(() => browser.close());
        const [page] = browser.contexts().flatMap((context) => context.pages());
        await page!.getByText("Connected", { exact: true }).waitFor();
        return page!;
      });

    const page = await first.firstPage();
    await page.getByRole("button", { name: "Set up later" }).click();
    await add(page, "Before");
    const destination = await temporaryFolder();
    expect(await restartThrough(page, "Back up app data", destination)).toBe("Backup saved.");
    const second = await nextPage();
    // Added after the backup, so the restore must take it away again and leave just Before.
    await add(second, "After");
    expect(await prompts(second)).toHaveLength(2);
    const backups = await readdir(destination);
    const backup = join(destination, backups.at(-1)!);
    expect(await restartThrough(second, "Restore backup", backup)).toBe("Backup restored.");
    expect(await prompts(await nextPage())).toEqual(["Before"]);
  });
});
