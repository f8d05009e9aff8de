/*
 * Drives the repository settings over a fake service whose promises each test settles by hand.
 * That makes the order of answers part of the test: a load can finish after the target has
 * changed, or a save while another thread is shown. The reasons for a disabled control are checked
 * along with the values, since both come from the same loads and saves.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { createApp, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import type { LocalThreadSettingsTarget, LocalThreadSettingsView } from "#shared/product/delivery-settings.ts";
import { repositorySettingsKey, useRepositorySettings } from "./repository-settings.ts";

const NO_REMOTE = "No writable repository has a GitHub remote.";
const view = (changes: Partial<LocalThreadSettingsView> = {}): LocalThreadSettingsView => ({
  settings: { autoCommit: false, prAutoCreate: false },
  commitUnavailable: null,
  prUnavailable: null,
  ...changes,
});

/** The settings of a target, over a service whose calls the test answers one by one. */
function open(first: LocalThreadSettingsTarget | null) {
  // Each call adds its own promise, so `loads[1]` answers the second load even when it is settled
  // before the first.
  const loads: PromiseWithResolvers<LocalThreadSettingsView>[] = [];
  const saves: PromiseWithResolvers<LocalThreadSettingsView["settings"]>[] = [];
  const service = {
    load: vi.fn(() => loads[loads.push(Promise.withResolvers()) - 1]!.promise),
    save: vi.fn(() => saves[saves.push(Promise.withResolvers()) - 1]!.promise),
  };
  const target = shallowRef(first);
  // `inject` needs an app to look in; running within its context provides one without mounting a
  // component.
  const app = createApp({});
  app.provide(repositorySettingsKey, service);
  const repository = app.runWithContext(() => useRepositorySettings(target));
  return { repository, target, service, loads, saves };
}
const thread = (threadId: string) => ({ threadId });
const disabled = ({ repository }: ReturnType<typeof open>) => [
  repository.commitDisabled.value,
  repository.prDisabled.value,
];

describe("loading", () => {
  test("says why nothing can be changed yet", async () => {
    const page = open(null);
    expect(disabled(page)).toEqual(["Choose a folder first.", "Choose a folder first."]);
    page.target.value = thread("a");
    // No waiting is needed here: the target is watched synchronously, so the loading text stands
    // as soon as the value is assigned.
    expect(disabled(page)).toEqual(["Loading repository settings…", "Loading repository settings…"]);
    page.loads[0]!.resolve(view({ prUnavailable: NO_REMOTE }));
    await vi.waitFor(() => expect(disabled(page)).toEqual([false, NO_REMOTE]));
    expect(page.repository.settings.value).toEqual({ autoCommit: false, prAutoCreate: false });

    // The thread was loaded again.
    page.target.value = thread("a");
    // A new object with the same content is the same target, so the loaded state stays and no
    // second load starts.
    expect(disabled(page)).toEqual([false, NO_REMOTE]);
    expect(page.service.load).toHaveBeenCalledOnce();
  });

  test("drops the answer for an earlier target, and tells a failure", async () => {
    const page = open(thread("a"));
    page.target.value = thread("b");
    page.loads[1]!.reject(new Error("The folder is gone."));
    await vi.waitFor(() => expect(disabled(page)).toEqual(["The folder is gone.", "The folder is gone."]));
    page.loads[0]!.resolve(view());
    // Gives the late answer time to arrive; without this wait the next check would pass even if
    // that answer were applied afterwards.
    await new Promise(setImmediate);
    expect(disabled(page)).toEqual(["The folder is gone.", "The folder is gone."]);
    // Neither load was applied, one having failed and the other being outdated, so the default
    // value still shows.
    expect(page.repository.settings.value.autoCommit).toBe(true);
  });
});

describe("changing", () => {
  test("saves what is new and can be had, one change at a time", async () => {
    const page = open(thread("a"));
    page.loads[0]!.resolve(view({ commitUnavailable: "This folder has no writable Git repository." }));
    await vi.waitFor(() => expect(page.repository.prDisabled.value).toBe(false));

    // Commits are unavailable in this folder, so `autoCommit` is left out of the patch and the
    // other change is still saved.
    void page.repository.update({ autoCommit: true, prAutoCreate: true });
    // Comes while the first save is under way and is dropped, not queued, which is why one call is
    // recorded.
    void page.repository.update({ prAutoCreate: true });
    expect(page.service.save.mock.calls).toEqual([["a", { prAutoCreate: true }]]);
    expect(page.repository.prDisabled.value).toBe(true);
    page.saves[0]!.resolve({ autoCommit: false, prAutoCreate: true });
    await vi.waitFor(() => expect(page.repository.prDisabled.value).toBe(false));
    expect(page.repository.settings.value.prAutoCreate).toBe(true);
  });

  // The save for "a" is answered after "b" has loaded, and its `autoCommit: true` must not appear
  // under "b".
  test("leaves the settings of another thread alone", async () => {
    const page = open(thread("a"));
    page.loads[0]!.resolve(view());
    await vi.waitFor(() => expect(page.repository.commitDisabled.value).toBe(false));
    const saved = page.repository.update({ autoCommit: true });
    page.target.value = thread("b");
    page.loads[1]!.resolve(view());
    page.saves[0]!.resolve({ autoCommit: true, prAutoCreate: false });
    await saved;
    expect(page.repository.settings.value.autoCommit).toBe(false);
  });

  test("for a project waits in the page for the thread that it is made for", async () => {
    const page = open({ projectId: "p" });
    page.loads[0]!.resolve(view());
    await vi.waitFor(() => expect(page.repository.commitDisabled.value).toBe(false));
    // The loaded view is not taken over for a project, so the default `true` is still showing and
    // `false` counts as a change.
    await page.repository.update({ autoCommit: false });
    expect(page.repository.settings.value).toEqual({ autoCommit: false, prAutoCreate: false });
    expect(page.service.save).not.toHaveBeenCalled();
  });

  test("that fails is told and leaves the settings as they are", async () => {
    const told = vi.spyOn(toast, "error").mockReturnValue("");
    onTestFinished(() => told.mockRestore());
    const page = open(thread("a"));
    page.loads[0]!.resolve(view());
    await vi.waitFor(() => expect(page.repository.commitDisabled.value).toBe(false));
    const saved = page.repository.update({ autoCommit: true });
    page.saves[0]!.reject(new Error(""));
    // The update resolves although the save was rejected: the failure is caught and told in a
    // toast, so callers need no handler of their own.
    await saved;
    expect(told).toHaveBeenCalledWith("Could not save thread settings.");
    expect(page.repository.settings.value.autoCommit).toBe(false);
    // A failed save must also release the control, or no further change could be made.
    expect(page.repository.commitDisabled.value).toBe(false);
  });
});
