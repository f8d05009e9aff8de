/*
 * Drives the built page in Chromium against a scripted bridge, and checks both what the person
 * sees and which requests go out. Each test changes the answers in `bridge.answers`, opens the
 * page with `open` and then acts on it through the shared locators. Answers may also change while
 * the page is open, which is how a failure is followed by a retry that succeeds. Two helpers at
 * the end run inside the browser and look into IndexedDB, where drafts and prompts outlast a
 * reload.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { FolderSyncRepo, LocalProject } from "#ipc/projects.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { listedRun, listedThread } from "#test/listed-threads.ts";
import { describeWith } from "#test/machine.ts";
import { classifierStatus, model, providerStatus } from "#test/provider-records.ts";
import { type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * Pads the number to the last twelve digits of a UUID, so that `id(30)` ends in "000000000030" and
 * a test can name the same record twice.
 */
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;

/**
 * Only project 1 is the default, which is why "storefront" is what the page shows first.
 */
function project(n: number, name: string): LocalProject {
  const path = `/Users/ada/code/${name}`;
  return { id: id(n), name, slug: name, path, kind: "git-remote", remoteHost: "github.com", isDefault: n === 1 };
}

describeWith("Chromium", "the new-thread page", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;

  // A new bridge for each test keeps changed answers and recorded requests from reaching the next
  // one.
  beforeEach(() => {
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ codex: { state: "ready", models: [model("codex:one")] } }),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "threads.get": () => null,
      "projects.list": () => [project(1, "storefront"), project(2, "ledger")],
      "conversation.load": () => ({ ok: false, error: { kind: "not-found", message: "There is no such thread." } }),
    });
  });
  // Answers that the page asks for while loading have to be in place before this is called.
  const open = async () => {
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
  };
  const prompt = () => page.getByRole("textbox", { name: "Prompt" });
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  const attached = () => prompt().getByRole("group").allTextContents();

  /** Lets go of a file, or pastes it, somewhere on the page. */
  const hand = (type: "drop" | "paste", name: string) =>
    page.evaluate(
      ([type, name]) => {
        // The file is built inside the browser, because `evaluate` can pass only serializable
        // values. Its content, "content", is 7 bytes long, which a later test counts on.
        const data = new DataTransfer();
        data.items.add(new File(["content"], name!, { type: "text/plain" }));
        const event =
          type === "drop"
            ? new DragEvent("drop", { dataTransfer: data, bubbles: true, cancelable: true })
            : new ClipboardEvent("paste", { clipboardData: data, bubbles: true, cancelable: true });
        // The event starts at the body and bubbles, so it reaches only listeners on the body or
        // above it and not the prompt itself.
        document.body.dispatchEvent(event);
      },
      [type, name],
    );

  test("greets with what this Mac has, and loads templates again when that failed", async () => {
    // Without a project the page shows its welcome instead of the prompt.
    bridge.answers["projects.list"] = () => [];
    bridge.answers["provider.status"] = () =>
      providerStatus({ codex: { state: "ready" }, claude: { state: "signed-out" } });
    bridge.answers["classifier.status"] = () => classifierStatus();
    await open();
    await page.getByRole("heading", { name: "Open a folder to begin" }).waitFor();
    // `textContent` joins name, word and advice without a space, hence "CodexReady". The backticks
    // around the commands are gone because the page does not show them as text.
    await expect
      .poll(() => page.locator("dl > div").allTextContents())
      .toEqual([
        "ControllerConnected",
        "CodexReady",
        "Claude CodeSign-in neededIn a terminal, run claude, then type /login.",
        "Quick helperMini",
        "SandboxReady",
      ]);
    // No answer for `templates.list` is scripted up to here, so the first attempt to load them
    // fails.
    await button("Explore a starter template").click();
    await page.getByText("Templates could not be loaded.").waitFor();

    // From now on the same request succeeds, and "Retry" has to ask again to see it.
    bridge.answers["templates.list"] = () => [
      { id: "shop", slug: "shop", name: "A shop", description: null, examplePrompts: [], repos: [] },
    ];
    bridge.answers["templates.use"] = () => ({ project: project(3, "shop"), threadId: id(30) });
    await button("Retry").click();
    await button("A shop A prebuilt starting point you can explore and customize.").click();
    // Using a template leads to the thread that the answer names.
    await expect.poll(() => page.url()).toContain(`#/thread/${id(30)}`);
  });

  test("keeps what is written while the person looks elsewhere, and takes files from anywhere on the page", async () => {
    await open();
    await prompt().fill("Where is the price worked out?");
    await hand("drop", "dropped.txt");
    await hand("paste", "pasted.txt");
    // The wait begins before the click, as the chooser's event could otherwise pass unnoticed.
    const choosing = page.waitForEvent("filechooser");
    await button("Attach files").click();
    await (await choosing).setFiles({ name: "chosen.txt", mimeType: "text/plain", buffer: Buffer.from("content") });
    // The numbers run on across dropping, pasting and choosing, in the order in which the files
    // came.
    const all = ["Text 1: dropped.txt", "Text 2: pasted.txt", "Text 3: chosen.txt"];
    await expect.poll(attached).toEqual(all);
    await page.evaluate(() => (location.hash = "/nowhere"));
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
    // No prompt is on screen now, so this file must be ignored. The last check of the test would
    // find it as a fourth attachment.
    await hand("drop", "lost.txt");

    await page.getByRole("link", { name: "New thread" }).click();
    // The pattern ends in a space and leaves the end open, because the attachments are part of the
    // prompt's text.
    expect(await prompt().textContent()).toMatch(/^Where is the price worked out\? /);
    expect(await attached()).toEqual(all);
  });

  test("begins in the project that was on screen, whichever way the person comes", async () => {
    // The thread belongs to project 2, which is not the default, so "ledger" can show up later
    // only because this thread was on screen.
    const snapshot = conversationOf({ id: id(30), projectId: id(2) }, [conversationRun({ id: id(31) })]);
    bridge.answers["conversation.load"] = () => ({ ok: true, snapshot });
    await open();
    const chosen = page.getByRole("combobox", { name: "Project" });
    const shows = (name: string) => expect.poll(() => chosen.textContent()).toContain(name);
    await shows("storefront");

    const thread = () => page.evaluate((threadId) => (location.hash = `/thread/${threadId}`), id(30));
    const ways = {
      sidebar: () => page.getByRole("link", { name: "New thread" }).click(),
      tabs: () => button("New thread").click(),
      key: () => page.keyboard.press("Control+t"),
    };
    for (const go of Object.values(ways)) {
      // Each way starts from the thread again. Its run has to be visible first, so that the thread
      // is loaded and its project known before the person leaves.
      await thread();
      await page.getByTestId(`run-${id(31)}`).waitFor();
      await go();
      await shows("ledger");
      await expect.poll(() => page.title()).toBe("Tarnwick");
    }
    await chosen.click();
    await page.getByRole("option", { name: "storefront" }).click();
    await shows("storefront");
    // Here no thread lies in between, so asking for a new thread again must keep the project
    // chosen by hand.
    await ways.tabs();
    await shows("storefront");
  });

  test("has a small form over other pages, which starts threads behind them and shares what is written", async () => {
    // The page makes up the thread's id and the answer hands it back, so the test need not know it
    // beforehand.
    bridge.answers["threads.start"] = ({ threadId }) => ({ threadId, runId: id(9), replay: false });
    await open();
    await prompt().waitFor();
    await page.keyboard.press("Control+n");
    // On the full page the shortcut opens no form over it.
    expect(await page.getByRole("dialog").count()).toBe(0);

    await page.evaluate(() => (location.hash = "/nowhere"));
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
    await page.keyboard.press("Control+n");
    const form = page.getByRole("dialog", { name: "New thread" });
    await form.waitFor();
    // The next line types into whatever has the focus, so the prompt must have it first.
    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Prompt");
    await page.keyboard.type("Add the fees");
    await button("Start in the background").click();
    await page.getByText("Thread started in storefront").waitFor();
    await form.waitFor({ state: "detached" });
    // The thread starts in the background: the form closes and the page behind it stays.
    expect(page.url()).toContain("#/nowhere");
    // For arrays `toMatchObject` compares the length too, so this also shows that there was
    // exactly one start.
    expect(bridge.requests("threads.start")).toMatchObject([{ projectId: id(1), intent: { prompt: "Add the fees" } }]);

    // From where it starts is asked here as well.
    bridge.answers["projects.syncStatus"] = () => ({ repos: [diverged], fetchError: null });
    await page.keyboard.press("Control+n");
    await prompt().fill("Add the taxes");
    await button("Start in the background").click();
    await button("Start from origin/main").click();
    // Index 1 is the second start, since the first one of this test is still in the list.
    await expect.poll(() => bridge.requests("threads.start").at(1)).toMatchObject({ folderSource: "origin" });
    await form.waitFor({ state: "detached" });

    await page.keyboard.press("Control+n");
    await prompt().fill("Where is the price worked out?");
    await button("Open the full page").click();
    await page.getByRole("heading", { name: "New thread" }).waitFor();
    await form.waitFor({ state: "detached" });
    // The full page takes over the words from the form, as both work on the same draft.
    expect(await prompt().textContent()).toBe("Where is the price worked out?");

    // The reload happens on a page without a prompt, so the form is the first place where the
    // draft can come back.
    await page.evaluate(() => (location.hash = "/nowhere"));
    await page.reload();
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
    await page.keyboard.press("Control+n");
    await form.getByText("Draft restored").waitFor();
    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Prompt");
  });

  // Both runs are the same but for `begin`, which reaches the prompt through the form or through
  // the full page.
  test.each(["form", "page"])(
    "offers no prompt again that began a thread from the %s, though the window reloads",
    async (place) => {
      // Starting a thread also changes what the bridge knows: from then on the thread can be
      // loaded and is listed with its prompt, as it would be after a reload.
      bridge.answers["threads.start"] = ({ threadId, intent }) => {
        const run = conversationRun({ id: id(9), prompt: intent.prompt });
        const snapshot = conversationOf({ id: threadId, projectId: id(1) }, [run]);
        bridge.answers["conversation.load"] = () => ({ ok: true, snapshot });
        bridge.answers["threads.list"] = () => [
          listedThread(1, { id: threadId, latestRun: listedRun("done", { prompt: intent.prompt }) }),
        ];
        return { threadId, runId: id(9), replay: false };
      };
      await open();
      await prompt().waitFor();
      await page.evaluate(() => (location.hash = "/nowhere"));
      await page.getByRole("heading", { name: "Page not found" }).waitFor();
      const begin = async () => {
        if (place === "form") await page.keyboard.press("Control+n");
        else await page.getByRole("link", { name: "New thread" }).click();
        await prompt().waitFor();
      };
      await begin();
      await prompt().fill("Add the fees");
      // Called without an argument it only reads; drafts that are given are written first.
      const kept = (given: KeptDraft[] = []) => page.evaluate(keptDrafts, given);
      // Drafts reach the database some time after typing, so this waits until the words are there.
      // They are kept in a form that contains the text, hence `toContain`.
      await expect.poll(async () => (await kept())[0]?.[1].words).toContain("Add the fees");
      const [written] = await kept();
      await prompt().press("Enter");
      // Once the thread has begun, the entry stays but its words become null.
      await expect.poll(async () => (await kept())[0]?.[1].words).toBeNull();
      // The window may go before that. What a crash took comes back, and tells when all have been looked through.
      const words = written![1].words!.replace("Add the fees", "Lost");
      // Replacing only the text keeps the stored form of the words intact. The largest safe
      // integer as time makes this draft later than the other.
      const lost = { ...written![1], words, notedAt: Number.MAX_SAFE_INTEGER };
      // Puts back the words that the start had cleared, as if the window had closed too early, and
      // adds a draft of another thread that really was lost.
      await kept([written!, ["tarn-local:prompt-draft:me:thread:lost", lost]]);
      await page.reload();
      await button("Prompt drafts").waitFor();
      await begin();
      // The words put back belong to a thread that has begun, so they must not be offered again.
      expect(await prompt().textContent()).toBe("");
    },
  );

  test("does not start what has no goal to reach, and what no model could do", async () => {
    // No engine is ready in this test, so there is no model that could take the prompt.
    bridge.answers["provider.status"] = () => ({ ...providerStatus({}), state: "error" });
    await open();
    // "/goal pause" is a goal command without an objective, the case for which `goalError` has a
    // fixed sentence. It is refused before the missing model comes up.
    await prompt().fill("/goal pause");
    await prompt().press("Enter");
    await page.getByText("A new thread goal must include an objective.").waitFor();
    await prompt().fill("Go");
    await prompt().press("Enter");
    await page.getByText("No AI model is ready on this Mac.").waitFor();
    // After both refusals the prompt still holds its words and no request has gone out.
    expect([await prompt().textContent(), bridge.requests("threads.start")]).toEqual(["Go", []]);
  });

  test("starts a thread in the person's own folder, as it is and without a sandbox", async () => {
    bridge.answers["runtime.status"] = () => ({ state: "docker-unavailable", message: "Start Docker first." });
    // The folder has diverged here too, yet the start below goes through without a question,
    // because the thread works in the folder as it is.
    bridge.answers["projects.syncStatus"] = () => ({ repos: [diverged], fetchError: null });
    bridge.answers["threads.start"] = ({ threadId }) => ({ threadId, runId: id(9), replay: false });
    await open();
    await prompt().fill("Add the fees");
    await page.getByText("Start Docker first.").waitFor();
    await page.getByRole("combobox", { name: "Where the thread works" }).click();
    await page.getByRole("option", { name: "In my folder" }).click();
    // The sandbox's message goes away once the thread no longer needs a sandbox.
    await page.getByText("Start Docker first.").waitFor({ state: "detached" });
    await button("Start thread").click();
    const intent = { prompt: "Add the fees", engineId: "codex:one", mode: "auto" };
    // `toEqual` allows no further fields with a value, so this also shows that neither
    // `folderSource` nor `baseBranch` is sent.
    const started = { threadId: expect.any(String), projectId: id(1), place: "directory", intent };
    await expect.poll(() => bridge.requests("threads.start")).toEqual([started]);
  });

  test("starts one thread with everything that was chosen, though the window reloads amid the start", async () => {
    bridge.answers["projects.syncStatus"] = () => ({ repos: [diverged], fetchError: null });
    // Read at each request, so the retry succeeds once the test sets it to false.
    let isFolderTaken = true;
    bridge.answers["projects.branches"] = () => {
      if (isFolderTaken) throw new Error("The folder is taken.");
      return {
        repos: [{ repoId: ".", fullName: "ledger", defaultBranch: "main", branches: ["main", "fees"], error: null }],
        branches: [
          { name: "main", repoCount: 1 },
          { name: "fees", repoCount: 1 },
        ],
        suggested: null,
      };
    };
    let started: string | null = null;
    bridge.answers["threads.start"] = ({ threadId }) => {
      started = threadId;
      // This promise never settles, which leaves the start unanswered until the window reloads.
      return new Promise(() => {});
    };
    // Knows only the thread whose start has arrived. After the reload the page can learn here that
    // its request got through.
    bridge.answers["threads.findStart"] = ({ threadId }) => (threadId === started ? { threadId, runId: id(9) } : null);

    await open();
    await page.getByRole("combobox", { name: "Project" }).click();
    await page.getByRole("option", { name: "ledger" }).click();
    // Whoever goes elsewhere with the question open can start later.
    const question = page.getByText("plus 3 uncommitted changes in your folder:");
    await prompt().fill("Add the fees");
    await prompt().press("Enter");
    await question.waitFor();
    // Leaves while the question is still open; coming back must give a usable start button and not
    // one that waits for an answer.
    await page.evaluate(() => (location.hash = "/nowhere"));
    await page.getByRole("heading", { name: "Page not found" }).waitFor();
    await page.goBack();
    await button("Start thread").waitFor();

    await button("Branches not loaded. Try again").waitFor();
    isFolderTaken = false;
    await button("Branches not loaded. Try again").click();
    await button("Start from Current working tree").click();
    await page.getByRole("option", { name: "fees" }).click();
    await hand("paste", "fees.csv");
    await page.getByText("main is 1 ahead of and 2 behind origin/main").waitFor();

    // Neither side: the prompt stays where it is.
    await prompt().press("Enter");
    await question.waitFor();
    // The focus has to be in the question, or the Escape that follows would not reach it.
    await expect.poll(() => page.locator(":focus").textContent()).toContain("Use my folder as it is");
    await page.keyboard.press("Escape");
    expect(await prompt().textContent()).toMatch(/^Add the fees /);
    await button("Start thread").click();
    await button("Start from origin/main").click();

    // Set as soon as the request arrives, so the id is known although no answer comes.
    await expect.poll(() => started).not.toBeNull();
    // The page moves on to the thread without waiting for the answer.
    await expect.poll(() => page.url()).toContain(`#/thread/${started}`);
    await page.getByText("Starting", { exact: true }).waitFor();
    // Gathers all earlier steps in one request: project 2, the branch, the side chosen in the
    // question and the pasted file. The two abandoned questions must have sent nothing.
    expect(bridge.requests("threads.start")).toEqual([
      {
        threadId: started,
        projectId: id(2),
        baseBranch: "fees",
        folderSource: "origin",
        intent: { prompt: "Add the fees [Text 1: fees.csv]", engineId: "codex:one", mode: "auto" },
        attachments: [expect.objectContaining({ filename: "fees.csv", byteSize: 7 })],
      },
    ]);

    const run = conversationRun({ id: id(9), prompt: "Add the fees", status: "done" });
    bridge.answers["conversation.load"] = ({ threadId }) => ({
      ok: true,
      snapshot: conversationOf({ id: threadId }, [run]),
    });
    // The prompt waits in the browser for as long as its start is unanswered.
    expect(await page.evaluate(savedPrompts)).toBe(1);
    await page.reload();
    await page.getByTestId(`run-${id(9)}`).waitFor();
    // After the reload the saved prompt goes, as its thread has been found.
    await expect.poll(() => page.evaluate(savedPrompts)).toBe(0);
    expect(bridge.requests("threads.findStart")).toHaveLength(1);
    // Still one start: the page asked for the earlier one instead of sending it again.
    expect(bridge.requests("threads.start")).toHaveLength(1);
  });
});

/** A folder and its remote that have gone separate ways. */
const diverged: FolderSyncRepo = {
  dir: "",
  name: "ledger",
  branch: "main",
  checkedOut: true,
  upstream: "origin/main",
  finished: null,
  ahead: 1,
  behind: 2,
  state: "diverged",
  uncommitted: { count: 3, paths: ["a.ts", "b.ts"] },
};

type KeptDraft = [key: string, draft: { words: string | null; notedAt: number }];

/** The drafts that are kept for after a crash, with those that are given. */
async function keptDrafts(given: KeptDraft[]): Promise<KeptDraft[]> {
  // Opened without a version, so it takes the database as the page made it. The page must have
  // created its store already, or the transaction below would fail.
  const opening = indexedDB.open("tarn-local-drafts");
  await new Promise((resolve) => opening.addEventListener("success", resolve));
  const transaction = opening.result.transaction("drafts", "readwrite");
  const drafts = transaction.objectStore("drafts");
  // Requests in one transaction run in the order in which they are made, so the reads that follow
  // already see these drafts.
  for (const [key, draft] of given) drafts.put(draft, key);
  const [keys, values] = [drafts.getAllKeys(), drafts.getAll()];
  // When the transaction is complete both reads have their results, and the given drafts are
  // stored.
  await new Promise((resolve) => transaction.addEventListener("complete", resolve));
  opening.result.close();
  // Keys and values both come back in key order, so the same place in the two lists belongs to the
  // same draft.
  return keys.result.map((key, place) => [String(key), values.result[place]]);
}

/** How many prompts wait in the browser for their threads. */
async function savedPrompts(): Promise<number> {
  const opening = indexedDB.open("tarn-local-prompts");
  await new Promise((resolve) => opening.addEventListener("success", resolve));
  const counting = opening.result.transaction("submissions").objectStore("submissions").count();
  // The count can be read only after its request has succeeded; before that `result` throws.
  await new Promise((resolve) => counting.addEventListener("success", resolve));
  opening.result.close();
  return counting.result;
}
