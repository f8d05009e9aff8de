/*
 * Drives the built page in a browser over a scripted bridge, to see that a prompt which cannot
 * leave yet is not lost. One test puts a submission into the page's storage, lets its start be
 * rejected, reloads, and sends the restored draft. The other is refused by an archived thread and
 * tries again once that is restored. Both judge by the requests that the bridge has recorded.
 */
import { expect, test } from "vitest";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { listedThread } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { model, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { keepSubmission } from "../../shell/services/prompt-storage/fixtures/kept-submission.ts";

const THREAD = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const SHOT = { filename: "shot.png", mediaType: "image/png", byteSize: 1, url: "data:image/png;base64,AA==" };
const ANSWERS: ScriptedAnswers = {
  "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
  "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
  "runQueue.status": () => ({ active: [], waiting: [] }),
  "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
  "runtime.status": () => ({ state: "ready", message: "" }),
  "threads.list": () => [],
  "projects.list": () => [],
};

describeWith("Chromium", "a thread's composer", () => {
  const app = builtPage("index.html");

  test.each([
    ["as it was", "", "Look at [Image 1: shot.png] again"],
    ["as it was changed since", "Now l", "Now look at again [Image 1: shot.png]"],
  ])(
    "sends a prompt whose thread did not start with its files and settings after a restart, %s",
    async (_, typed, sent) => {
      // The start is rejected each time, so the test looks at what was requested and not at a
      // thread that opens.
      const bridge = scriptedBridge({
        ...ANSWERS,
        "threads.findStart": () => null,
        "threads.start": () => fail("rejected", "The folder is gone.", "rejected"),
        "conversation.load": () => ({ ok: false, error: { kind: "not-found", message: "There is no such thread." } }),
      });
      const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
      // Kept before the thread is opened, so that the page finds the submission when it gets
      // there.
      await page.evaluate(keepSubmission, {
        threadId: THREAD,
        projectId: "3f2504e0-4f89-41d3-9a0c-0305e82c3302",
        prompt: { text: "Look at [Image 1: shot.png] again", attachments: [SHOT] },
        modelSelection: { kind: "auto" },
        modeSetting: "auto",
        runSettings: { brevity: "terse" },
      });
      const box = page.getByRole("textbox", { name: "Message" });
      const file = box.getByRole("group", { name: "Image 1: shot.png" });
      await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
      // The file has to stand in the text before a key is pressed, or the edit would meet an empty
      // box.
      await file.waitFor();
      // Home and Delete take away the "L" of "Look", and "Now l" goes in its place, which gives
      // "Now look at". In the changed draft the file is expected behind the words, no longer among
      // them.
      if (typed) {
        await box.press("Home");
        await box.press("Delete");
        await page.keyboard.type(typed);
      }
      // The reload is the restart: what is seen after it can only come from what the page had
      // stored.
      await page.reload();
      await page.getByText("Submission interrupted.").waitFor();
      await page.getByText("Draft restored").waitFor();
      await file.waitFor();
      await page.getByRole("button", { name: "Send" }).click();
      // Send is clicked once, so one of the two requests comes from the kept submission itself.
      // The second must carry the draft's text with the same file and settings.
      await expect.poll(() => bridge.requests("threads.start").length).toBe(2);
      expect(bridge.requests("threads.start")[1]).toMatchObject({
        intent: { prompt: sent },
        attachments: [SHOT],
        runSettings: { brevity: "terse" },
      });
    },
  );

  test("says at once that an archived thread takes no prompt, until it is restored", async () => {
    // "threads.get" reads this variable at each call, so setting it to null later restores the
    // thread without a reload.
    let archivedAt: string | null = new Date().toISOString();
    const thread = { id: THREAD, archivedAt: new Date(archivedAt) };
    const bridge = scriptedBridge({
      ...ANSWERS,
      "conversation.load": () => ({ ok: true, snapshot: conversationOf(thread, [conversationRun({ id: THREAD })]) }),
      "threads.get": () => listedThread(1, { id: THREAD, archivedAt }),
      "runs.submit": ({ runId }) => ({ runId, status: "preparing" }),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    const box = page.getByRole("textbox", { name: "Message" });
    await page.getByText("This thread is archived.").waitFor();
    await box.fill("Go on");
    await box.press("Enter");
    await page.getByRole("alert").getByText("Restore it to continue.").waitFor();
    // Looked at only after the alert is there, when the refusal has already happened.
    expect(bridge.requests("runs.submit")).toEqual([]);

    archivedAt = null;
    // The box is not filled again: "Go on" must have stayed in it through the refusal.
    await box.press("Enter");
    await expect.poll(() => bridge.requests("runs.submit")).toMatchObject([{ intent: { prompt: "Go on" } }]);
  });
});
