/*
 * Tests AppsYamlWatcher on real folders and Git repositories, where only the project list, the
 * fingerprint and the changed callback are mocks. The watching helper starts a watcher with a
 * short debounce, and the tests then change files or branches and wait until the expected calls
 * have come.
 */
import { writeFileSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { readFolderBaseline } from "../../workspace/folders/apps-files.ts";
import type { WatchedProject } from "./apps-file-watcher.ts";
import { AppsYamlWatcher } from "./apps-file-watcher.ts";

async function watching(project: Omit<WatchedProject, "id">) {
  const changed = vi.fn();
  // Reads the apps files anew on each call, so it differs just when their baselines do. Without
  // repoDirs the root is read once, with null as its folder.
  const fingerprint = vi.fn(async () => {
    const reads = (project.repoDirs ?? [null]).map((dir) => readFolderBaseline(project.root, dir));
    return JSON.stringify(await Promise.all(reads));
  });
  // The watcher gets this same array each time, so a test removes the project by popping it.
  const projects = [{ id: "shop", ...project }];
  const listed = vi.fn(() => projects);
  const watcher = new AppsYamlWatcher({ projects: listed, fingerprint, changed, log() {}, debounceMs: 100 });
  onTestFinished(() => watcher.close());
  // Two syncs at once run one after the other. The second finds the project already watched, which
  // is why one fingerprint read is expected.
  await Promise.all([watcher.sync(), watcher.sync()]);
  return { changed, fingerprint, listed, projects, watcher };
}

test("an apps file is followed where it comes and goes", async () => {
  const root = await temporaryFolder();
  await mkdir(join(root, "tarn"));
  const { changed, fingerprint, listed, projects, watcher } = await watching({ root, repoDirs: null });
  expect(fingerprint).toHaveBeenCalledOnce();
  const file = join(root, "tarn/apps.yml");
  writeFileSync(file, "tools: [jq]");
  await vi.waitFor(() => expect(changed.mock.calls).toEqual([["shop"]]));
  await rm(join(root, "tarn"), { recursive: true });
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(2));
  await mkdir(join(root, "tarn"));
  // The start, the first write and the removal account for three reads when each settles once. One
  // more shows that the new folder was noticed, so the next write is seen inside it.
  await vi.waitFor(() => expect(fingerprint.mock.calls.length).toBeGreaterThan(3));
  writeFileSync(file, "tools: [fd]");
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(3));

  const reads = fingerprint.mock.calls.length;
  // The same text again leads to another read but an equal fingerprint, so changed stays at three
  // calls.
  writeFileSync(file, "tools: [fd]");
  await vi.waitFor(() => expect(fingerprint.mock.calls.length).toBeGreaterThan(reads));
  // A failed sync rejects for its own caller, and the next one still runs.
  listed.mockImplementationOnce(() => {
    throw new Error("Busy.");
  });
  await expect(watcher.sync()).rejects.toThrow("Busy.");
  projects.pop();
  await watcher.sync();
  writeFileSync(file, "tools: [git]");
  expect(changed).toHaveBeenCalledTimes(3);
});

test("another branch brings its own apps file, and commits there count", async () => {
  const root = await temporaryFolder();
  const api = await createRepository(join(root, "api"), { "apps.yml": "tools: [jq]" });
  const { changed } = await watching({ root, repoDirs: ["api"] });
  // The slash puts the branch's ref in a folder of its own below refs/heads, which the watcher has
  // to pick up after the switch.
  runGit(api, "switch", "--quiet", "--create", "feature/fd");
  const commit = (text: string) => {
    writeFileSync(join(api, "apps.yml"), text);
    runGit(api, "commit", "--quiet", "--all", "--message=Next");
  };
  commit("tools: [fd]");
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(1));
  commit("tools: [fd, jq]");
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(2));
  // Back on main the file says jq alone again, which counts as a third change without a new
  // commit.
  runGit(api, "switch", "--quiet", "main");
  await vi.waitFor(() => expect(changed).toHaveBeenCalledTimes(3));
});
