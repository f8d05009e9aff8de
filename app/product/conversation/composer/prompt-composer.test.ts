/*
 * Runs the built app in Chromium against a scripted bridge and checks what a person can do with
 * the prompt composer, from chips and commands to drafts, models, modes and run settings. The
 * bridge and the list of runs are made anew before each test; a test that needs other answers puts
 * them into `bridge.answers`, ahead of opening the page if the first load has to see them. `open`
 * or `openThread` comes before the other helpers, since it sets the `page` they share. What the
 * app asked for is read back from `bridge.requests`, mostly by polling, because page and bridge
 * work asynchronously.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import { buildWav, PCM_FORMAT } from "#lib/capture/narration/wav.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { isDefaultRunSettings } from "#shared/product/run-settings.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { describeWith } from "#test/machine.ts";
import { classifierStatus, model, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * Pads the number to the last twelve digits, so `id(1)` ends in 000000000001 and the whole keeps
 * the shape of a version 4 UUID.
 */
const id = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, "0")}`;
const THREAD = id(1);

describeWith("Chromium", "a composer", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  /** Newest first. */
  let runs: ConversationRun[];

  // Puts "auto" in front of the given levels, so Deep below offers auto, low and high. The result
  // is spread into the fields of a model.
  const effort = (...levels: string[]) => ({
    reasoningCapability: { status: "supported", control: "effort", levels: ["auto", ...levels], source: "curated" },
  });
  beforeEach(() => {
    runs = [];
    const models = [
      model("claude-code:deep", { label: "Deep", ...effort("low", "high") }),
      model("claude-code:quick", { order: 1 }),
    ];
    const project = { id: id(2), name: "shop", slug: "shop", path: "/shop", kind: "folder", remoteHost: null } as const;
    // The answers look at `runs` when they are called, not now. A test may therefore still assign
    // another list, as long as it does so before the thread is loaded.
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({ claude: { state: "ready", models } }),
      "classifier.status": () => classifierStatus(),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "skills.list": () => [],
      "savedPrompts.list": () => [],
      "projects.list": () => [{ ...project, isDefault: true }],
      "conversation.load": () => ({ ok: true, snapshot: conversationOf({ id: THREAD }, runs) }),
      "runs.setMode": () => null,
      "runs.submit": ({ runId, intent }) => {
        // Goes to the front to keep the newest first; a later `conversation.load` then includes
        // the run that was just submitted.
        runs.unshift(conversationRun({ id: runId, prompt: intent.prompt }));
        return { runId, status: "preparing" };
      },
    });
  });

  // The box is named "Prompt" where a thread is started and "Message" within one. The pattern is
  // anchored, so longer names that contain these words do not match.
  const box = () => page.getByRole("textbox", { name: /^(?:Prompt|Message)$/ });
  // Trimmed because the editor sets blanks around its chips. A check that depends on line breaks
  // reads `innerText` instead.
  const written = async () => (await box().textContent())!.trim();
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  async function open(): Promise<void> {
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    // The tests type on the page's keyboard, which reaches whatever has the focus. Without this
    // wait the first keys could go astray.
    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Prompt");
  }
  async function openThread(): Promise<void> {
    await open();
    // A new hash moves within the loaded app, without a reload, so what the app holds in memory
    // survives the change of place.
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Message");
  }
  // Hands over plain strings and builds the file inside the page, because a `File` cannot be
  // passed to `evaluate`. The event goes to the focused element, so the box needs the focus first.
  // A scripted paste event inserts nothing by itself: what appears afterwards was put there by the
  // app's own handler.
  const paste = (file: { name: string; type: string; content: string } | string) =>
    page.evaluate((file) => {
      const clipboardData = new DataTransfer();
      if (typeof file === "string") clipboardData.setData("text/plain", file);
      else clipboardData.items.add(new File([file.content], file.name, { type: file.type }));
      document.activeElement!.dispatchEvent(
        new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
      );
    }, file);

  test("holds files inside the sentence, and gives back what was deleted", async () => {
    await open();
    await page.keyboard.type("Compare ");
    // In a replacement string of `String.replace`, `$&` stands for the matched text. With it in
    // the content, the expansion at the end shows that the file's words arrive unchanged.
    await paste({ name: "a.txt", type: "text/plain", content: "old $& total" });
    const first = page.getByRole("group", { name: "Text 1: a.txt" });
    await first.waitFor();
    await page.keyboard.type("with");
    // These 200 short lines, 800 characters in all, become a file named pasted-text.txt instead of
    // text in the sentence.
    await paste("row\n".repeat(200));
    const second = page.getByRole("group", { name: "Text 2: pasted-text.txt" });
    await second.waitFor();

    await press("Backspace");
    await second.waitFor({ state: "detached" });
    await press("Control+z");
    await second.waitFor();
    await press("Control+a", "Delete");
    await first.waitFor({ state: "detached" });
    expect(await written()).toBe("");
    await press("Control+z");
    await second.waitFor();

    // From here on the browser's own clipboard is used instead of the scripted event. The chips
    // have to survive a cut and a paste, and the file's content with them, which the edit dialog
    // then shows.
    await press("Control+a", "Control+x");
    await first.waitFor({ state: "detached" });
    await press("Control+v");
    await second.waitFor();
    await first.getByRole("button", { name: "Edit Text 1: a.txt" }).click();
    const content = page.getByRole("textbox", { name: "Content" });
    await expect.poll(() => content.inputValue()).toBe("old $& total");
    await content.fill("new $& total");
    await button("Save").click();
    await first.getByRole("button", { name: "Expand Text 1: a.txt into prompt" }).click();
    // Expanding a.txt turned its chip into words, so the pasted file moved up from "Text 2" to
    // "Text 1".
    await page.getByRole("button", { name: /^Delete Text 1: pasted-text/ }).click();
    await expect.poll(written).toBe("Compare new $& total with");
  });

  test("has a caret also when the edge of a file is clicked", async () => {
    await open();
    // Takes both the selection and the focus away from the prompt. It is called again after the
    // file was chosen, so that the click below cannot profit from a caret that was already there.
    const focusOther = () =>
      page.evaluate(() => {
        getSelection()!.removeAllRanges();
        document.body.appendChild(document.createElement("textarea")).focus();
      });
    await focusOther();
    const file = { name: "a.txt", mimeType: "text/plain", buffer: Buffer.from("a") };
    await page.locator("input[type=file]").first().setInputFiles(file);
    const { x, y, height } = (await box().getByRole("group").boundingBox())!;
    await focusOther();
    // One pixel inside the left edge, at half the height: this hits the chip itself and not the
    // text beside it. The typed words arrive in the box only if that click leaves a caret there.
    await page.mouse.click(x + 1, y + height / 2);
    await page.keyboard.type("Compare these");
    expect(await written()).toContain("Compare these");
  });

  test("deletes one chip of a file that stands in two places, and gives it back", async () => {
    await open();
    await paste({ name: "a.txt", type: "text/plain", content: "a" });
    const chips = page.getByRole("group", { name: "Text 1: a.txt" });
    await chips.waitFor();
    // ArrowRight collapses the selection to its end. Without it the paste would replace the first
    // chip instead of adding a second. Both carry the name "Text 1", as they stand for the same
    // file.
    await press("Control+a", "Control+c", "ArrowRight", "Control+v");
    await expect.poll(() => chips.count()).toBe(2);
    await press("Backspace");
    await expect.poll(() => chips.count()).toBe(1);
    await press("Control+z");
    await expect.poll(() => chips.count()).toBe(2);
    // Backspace above took away one chip; the button on a chip removes the file, and so both of
    // its chips. A single undo brings the two back together.
    await chips.last().getByRole("button", { name: "Delete" }).click();
    await expect.poll(() => chips.count()).toBe(0);
    await press("Control+z");
    await expect.poll(() => chips.count()).toBe(2);
  });

  test("leaves the arrows to the lines behind a command, and does beside the larger editor what was named in it", async () => {
    await open();
    await page.keyboard.type("/plan Buy");
    await press("Shift+Enter");
    await page.keyboard.type("milk");
    // The text starts like a command, but the caret is on the second line. ArrowUp has to move it
    // to the first, so that " today" lands behind "Buy"; a command menu or the prompt history
    // taking the key would leave the text different.
    await press("ArrowUp", "End");
    await page.keyboard.type(" today");
    await expect.poll(() => box().innerText()).toBe("/plan Buy today\nmilk");

    await button("Expand prompt editor").click();
    const larger = page.getByRole("dialog", { name: "Expanded prompt editor" });
    await larger.waitFor();
    await press("Control+a");
    // Choosing a mode needs the controls beside the box, so the command closes the larger editor
    // and puts the focus on the current mode. ArrowRight then moves from "Auto" to "Ask".
    await page.keyboard.type("/mode");
    await press("Enter");
    await larger.waitFor({ state: "detached" });
    await expect.poll(() => page.locator(":focus").textContent()).toBe("Auto");
    await press("ArrowRight");
    await page.getByRole("radio", { name: "Ask", checked: true }).waitFor();
  });

  test("completes commands, does at once what is no prompt, and sends nothing that it does not know", async () => {
    // Refusing the start still records the request. The message "Enough." later tells the test
    // that the request was made, so it can be read without a poll.
    bridge.answers["threads.start"] = () => fail("rejected", "Enough.", "rejected");
    await open();
    const active = () => page.getByRole("option", { selected: true }).textContent();
    await press("Control+k");
    await page.getByRole("dialog", { name: "Command palette" }).waitFor();
    await page.keyboard.type("use a saved prompt");
    await press("Enter");
    await expect.poll(written).toBe("/");
    await page.keyboard.type("m");
    await expect.poll(active).toContain("/model");
    // The focus stays in the text box while the list is open; the box points at the marked option
    // by its id, here the first one, with index 0.
    expect(await box().getAttribute("aria-activedescendant")).toMatch(/option-0$/);
    // Tab completes the command and leaves the caret behind it, so "quick" is typed as its
    // argument. Enter then carries it out, which empties the box and sends no prompt.
    await press("Tab");
    await page.keyboard.type("quick");
    await press("Enter");
    await page.getByTestId("model-picker").getByText("QUICK").waitFor();
    expect(await written()).toBe("");
    await page.keyboard.type("/effort nonsense");
    await press("Enter");
    // The quick one knows no effort but its provider's own.
    await page.getByText("The provider default will be used.").waitFor();
    await press("Escape");

    await expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Prompt");
    expect(await written()).toBe("");
    await press("Control+a");
    await page.keyboard.type("/nothing");
    await press("Enter");
    await page.getByText("There is no command “/nothing”.").waitFor();
    // An unknown command stays in the box when it is refused, so it has to be selected for the
    // next words to replace it.
    await press("Control+a");
    await page.keyboard.type("/as");
    // This Enter takes the suggestion and must not send. The first recorded start is the one that
    // is checked, and it has to contain "why", which is typed only afterwards.
    await press("Enter");
    await page.keyboard.type("why");
    await press("Enter");
    await page.getByText("Enough.").waitFor();
    const [start] = bridge.requests("threads.start");
    expect(start?.intent).toMatchObject({
      prompt: "Answer this question directly. Do not modify files unless I explicitly ask you to.\n\nwhy",
      engineId: "claude-code:quick",
    });
  });

  test("keeps the words that a command has no use for", async () => {
    await openThread();
    await page.keyboard.type("/new Fix the hats");
    await press("Enter");
    await page.getByRole("textbox", { name: "Prompt" }).waitFor();
    // The command opened a new prompt, but its words were left with the thread where they were
    // typed. The exact match would fail if "/new" still stood in front of them.
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await page.getByRole("textbox", { name: "Message" }).getByText("Fix the hats", { exact: true }).waitFor();
  });

  test("takes files into the larger editor, with the words that were cut and from outside", async () => {
    await open();
    await page.keyboard.type("Read ");
    await paste({ name: "a.txt", type: "text/plain", content: "a" });
    await page.getByRole("group", { name: "Text 1: a.txt" }).waitFor();
    // The cut empties the prompt, so the chip that appears in the larger editor can come only from
    // the clipboard.
    await press("Control+a", "Control+x");
    await expect.poll(written).toBe("");
    await button("Expand prompt editor").click();
    const larger = page.getByRole("dialog", { name: "Expanded prompt editor" });
    await larger.getByRole("textbox").focus();
    await press("Control+v");
    await larger.getByRole("group", { name: "Text 1: a.txt" }).waitFor();
    // Dropped on the body, not on the editor: in the app a file may land anywhere on the page. It
    // goes to the editor that is open, and counts on as "Text 2" behind the pasted one.
    await page.evaluate(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(["b"], "b.txt", { type: "text/plain" }));
      document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    });
    await larger.getByRole("group", { name: "Text 2: b.txt" }).waitFor();
  });

  test("stays where the person is in the models while a provider is still looked at", async () => {
    // The answer below reads this variable when it is called. Replacing the promise therefore
    // holds back the next status without touching the one already given. Claude stays in the state
    // "checking" throughout, which keeps the look at the providers unfinished.
    let checked = Promise.withResolvers<string>();
    bridge.answers["provider.status"] = async () => {
      const last = await checked.promise;
      const models = Array.from({ length: 40 }, (_, n) => model(`codex:${n}`, { order: n, label: `Model ${n}` }));
      models.push(model("codex:last", { order: 40, label: last }));
      return providerStatus({ codex: { state: "ready", models }, claude: { state: "checking" } });
    };
    checked.resolve("Last");
    await open();
    await page.getByTestId("model-picker").click();
    const option = (name: string) => page.getByRole("option", { name });
    await option("Model 0").waitFor();
    // Has to come after the first models are shown and before the scrolling, so that the next
    // status arrives only when the person is at the end of the list.
    checked = Promise.withResolvers();
    await press("End");
    // Scrolls to whatever option is last at the moment and looks again, so it also gets to the end
    // if the list adds its rows step by step.
    await expect
      .poll(async () => {
        await page.getByRole("option").last().scrollIntoViewIfNeeded();
        return option("Last").count();
      })
      .toBe(1);
    checked.resolve("Last again");
    await option("Last again").waitFor();
    // However few models are left, the field stays where the person types.
    const search = page.getByRole("combobox", { name: "Search providers and models…" });
    // Taken while all 41 models are listed and compared when the search has left one. A picker
    // that shrank around its field would move it under the person's hands.
    const place = await search.boundingBox();
    await search.fill("again");
    await expect.poll(() => page.getByRole("option").count()).toBe(1);
    expect(await search.boundingBox()).toEqual(place);
  });

  test("keeps a text file open that has become too large", async () => {
    await open();
    await paste({ name: "a.txt", type: "text/plain", content: "a" });
    await button("Edit Text 1: a.txt").click();
    const content = page.getByRole("textbox", { name: "Content" });
    await expect.poll(() => content.inputValue()).toBe("a");
    // Each line is 100 dashes of three bytes in UTF-8 and a line break, 301 bytes; 20,000 of them
    // make 6,020,000 bytes out of 2,020,000 characters. Setting `value` from a script fires no
    // event, so the input event is sent by hand for the dialog to notice the change.
    await content.evaluate((area: HTMLTextAreaElement) => {
      area.value = `${"–".repeat(100)}\n`.repeat(20_000);
      area.dispatchEvent(new Event("input"));
    });
    await button("Save").click();
    await page.getByRole("dialog").getByText("File exceeds the maximum size.").waitFor();
    // The refused save left the dialog open with its text, so the same field can be corrected and
    // saved again.
    await content.fill("b");
    await button("Save").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
  });

  test("keeps a project's todos without starting anything", async () => {
    const todos: { text: string }[] = [];
    const addTodo = ({ text }: { text: string }) => {
      todos.push({ text });
      return { id: id(9), projectId: id(2), text, doneAt: null, createdAt: "", attachments: [] };
    };
    bridge.answers["todos.add"] = addTodo;
    bridge.answers["todos.list"] = () => ({
      projectId: id(2),
      todos: todos.map(({ text }) => ({
        id: id(9),
        projectId: id(2),
        text,
        doneAt: null,
        createdAt: "",
        attachments: [],
      })),
    });
    await open();
    await page.keyboard.type("/todo Check the fees");
    await press("Enter");
    await page.getByText("Added to the project’s todos.").waitFor();
    await expect.poll(written).toBe("");
    await button("View").click();
    const dialog = page.getByRole("dialog", { name: "Todos" });
    await dialog.getByText("Check the fees").waitFor();
    bridge.answers["todos.add"] = () => fail("failed", "The disk is full.", "rejected");
    const note = dialog.getByRole("textbox", { name: "New todo" });
    await note.fill("Ask the bank");
    await press("Enter");
    await page.getByText("Could not change the todos").waitFor();
    expect(await note.inputValue()).toBe("Ask the bank");
    bridge.answers["todos.add"] = addTodo;
    await press("Escape");
    await dialog.waitFor({ state: "detached" });

    // A file says enough.
    await box().focus();
    await paste({ name: "fees.txt", type: "text/plain", content: "5 %" });
    await page.getByRole("group", { name: "Text 1: fees.txt" }).waitFor();
    // The chip already stands in the box. Home sets the caret in front of it, since a command has
    // to open the text.
    await press("Home");
    await page.keyboard.type("/todo ");
    await press("Enter");
    await expect.poll(() => bridge.requests("todos.add").length).toBe(3);
    expect(bridge.requests("todos.add")[2]).toMatchObject({ text: "", attachments: [{ filename: "fees.txt" }] });
    await expect.poll(written).toBe("");
  });

  test("all that is chosen by keyboard goes along with the prompt, also from the larger editor", async () => {
    bridge.answers["threads.start"] = ({ threadId }) => ({ threadId, runId: id(5), replay: false });
    await open();
    // Two steps from the prompt lead to the model picker, and three further down lead to the
    // effort. A new control between them changes these counts.
    await press("Tab", "Tab", "Enter");
    await page.getByRole("combobox", { name: "Search providers and models…" }).waitFor();
    await page.keyboard.type("deep");
    await press("Enter");
    await page.getByTestId("model-picker").getByText("Deep").waitFor();
    // Whoever has chosen goes on writing.
    const isWriting = () => expect.poll(() => page.locator(":focus").getAttribute("aria-label")).toBe("Prompt");
    await isWriting();
    await press("Tab", "Tab", "Tab", "Enter");
    await page.getByRole("radiogroup", { name: "Effort" }).getByText("High").click();
    await press("Escape");
    await isWriting();
    await page.getByRole("radiogroup", { name: "Mode" }).getByText("Plan").click();
    await box().focus();
    await page.keyboard.type("Fir");
    await button("Expand prompt editor").click();
    await page.getByRole("dialog", { name: "Expanded prompt editor" }).getByText("Fir").waitFor();
    // Goes on without a click: the larger editor has taken over both text and caret, so "Fir"
    // becomes "First". In there Enter breaks the line, and Control+Enter sends.
    await page.keyboard.type("st");
    await press("Enter");
    await page.keyboard.type("second");
    await press("Control+Enter");
    // Exactly one start with exactly these fields: model, effort and mode were each chosen in a
    // different control, and the text was finished in the larger editor.
    await expect
      .poll(() => bridge.requests("threads.start").map(({ intent }) => intent))
      .toEqual([{ prompt: "First\nsecond", engineId: "claude-code:deep", reasoningLevel: "high", mode: "planning" }]);
  });

  test("what was typed is there after a reload, and can be put aside for another place", async () => {
    await open();
    // The name has 112 characters: twelve, nine times over, and the ending. At a width of 320 its
    // chip must not make the box scroll sideways, so the difference of the two widths has to be 0.
    await paste({ name: `${"a-long-name-".repeat(9)}.txt`, type: "text/plain", content: "a" });
    await box().getByRole("group").waitFor();
    await page.setViewportSize({ width: 320, height: 900 });
    await expect.poll(() => box().evaluate(({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0);
    await page.keyboard.type("Half a sentence");
    await page.reload();
    await page.getByText(/Draft restored — last edited \d\d:\d\d. Its file was not kept: attach it again./).waitFor();
    expect(await written()).toBe("Half a sentence");
    // Puts the draft aside and empties the box. It no longer belongs to this place, which is why
    // the thread opened next can take it from the list.
    await button("Save").click();
    await expect.poll(written).toBe("");
    await page.evaluate((thread) => (location.hash = `/thread/${thread}`), THREAD);
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    await button("Prompt drafts").click();
    await button(/^Half a sentence/).click();
    await expect.poll(written).toBe("Half a sentence");
    await expect.poll(() => page.getByRole("dialog", { name: "Prompt drafts" }).count()).toBe(0);
    // Picking a draft closes the dialog and gives the focus back to the box with the caret at the
    // end, so the next keys continue the sentence.
    await expect.poll(() => page.locator(":focus").getAttribute("role")).toBe("textbox");
    await page.keyboard.type(" more");
    await expect.poll(written).toBe("Half a sentence more");
  });

  test("a prompt never runs in another mode than the one that was chosen just before", async () => {
    // Held open to stretch the moment between choosing a mode and having it stored. The prompt is
    // sent in that gap and has to wait for the answer.
    const mode = Promise.withResolvers<null>();
    bridge.answers["runs.setMode"] = () => mode.promise;
    await openThread();
    await page.getByRole("radiogroup", { name: "Mode" }).getByText("Plan").click();
    await box().focus();
    await page.keyboard.type("Go");
    await press("Enter");
    await expect.poll(() => bridge.requests("runs.setMode")).toEqual([{ threadId: THREAD, mode: "planning" }]);
    // Checked after the request for the mode was seen and Enter was pressed, while the mode is
    // still unanswered. Releasing the answer lets the one submission through.
    expect(bridge.requests("runs.submit")).toEqual([]);
    mode.resolve(null);
    await expect.poll(() => bridge.requests("runs.submit").length).toBe(1);
    await expect.poll(written).toBe("");
  });

  test("what was chosen while the thread was loading goes along with its prompt", async () => {
    // Keeps the thread loading while mode and settings are chosen; the composer can be used before
    // its conversation is there.
    const loaded = Promise.withResolvers<void>();
    bridge.answers["conversation.load"] = async () => {
      await loaded.promise;
      return { ok: true, snapshot: conversationOf({ id: THREAD }, runs) };
    };
    await openThread();
    await page.getByRole("radiogroup", { name: "Mode" }).getByText("Plan").click();
    await button("Run settings").click();
    await page.getByRole("switch", { name: "Enable second pair of eyes" }).click();
    await press("Escape");
    loaded.resolve();
    await expect.poll(() => bridge.requests("runs.setMode")).toEqual([{ threadId: THREAD, mode: "planning" }]);
    // The loaded snapshot must not overwrite the choice. The settings sent below likewise hold
    // just the one that was switched on.
    await page.getByRole("radio", { name: "Plan", checked: true }).waitFor();
    await box().focus();
    await page.keyboard.type("Go");
    await press("Enter");
    await expect
      .poll(() => bridge.requests("runs.submit").map(({ runSettings }) => runSettings))
      .toEqual([{ advisor: { enabled: true } }]);
  });

  test("the voice of videos is heard before it is chosen, once there is a key for it", async () => {
    const key = { engine: "api", provider: "elevenlabs", kind: "api-key", label: "Mine", baseUrl: null } as const;
    bridge.answers["aiCredentials.list"] = () => [{ ...key, id: id(9), createdAt: "", updatedAt: "" }];
    await openThread();
    // Collects the last part of each requested address, which is the name of the voice. It is
    // compared as a set, because the browser may ask for the same sound more than once.
    const heard: string[] = [];
    await page.route("**/api/voice-samples/*", (route) => {
      heard.push(route.request().url().split("/").at(-1)!);
      // Silence, as a new buffer is filled with zeros. With two bytes a sample in one channel it
      // lasts ten seconds, long enough to find the stop button and to change the voice while it
      // plays.
      const hum = Buffer.alloc(2 * 10 * PCM_FORMAT.sampleRate);
      const body = heard.at(-1) === "deep" ? "No sample" : buildWav(PCM_FORMAT, hum);
      return route.fulfill({ contentType: "audio/wav", body });
    });
    const choose = async (voice: string) => {
      await page.getByRole("combobox", { name: "Narration voice" }).click();
      await page.getByRole("option", { name: voice }).click();
    };
    await button("Run settings").click();
    await button("Play a sample of the natural voice").click();
    await button("Stop the voice sample").waitFor();
    // Choosing another voice during a sample goes on with the new one, without a second press of
    // the button.
    await choose("Warm");
    await expect.poll(() => new Set(heard)).toEqual(new Set(["natural", "warm"]));
    // The answer for this voice is plain words under an audio type, which cannot be played. The
    // voice stays chosen all the same and goes along with the prompt.
    await choose("Deep");
    await page.getByText("No sample for this voice yet.").waitFor();
    await press("Escape");
    await box().focus();
    await page.keyboard.type("Go");
    await press("Enter");
    await expect
      .poll(() => bridge.requests("runs.submit").map(({ runSettings }) => runSettings))
      .toEqual([{ narrationVoice: "deep" }]);
  });

  test("workers and shorter answers go along with the prompt, where its model can lead, until all is as usual", async () => {
    const models = [model("codex:deep"), model("codex:quick", { order: 1 })];
    const cloud = model("api:openai/cloud", { order: 2 });
    bridge.answers["provider.status"] = () =>
      providerStatus({ codex: { state: "ready", models }, api: { state: "ready", models: [cloud] } });
    await openThread();
    const option = (name: string) => page.getByRole("option", { name });
    async function choose(setting: string, choice: string): Promise<void> {
      await page.getByRole("combobox", { name: setting }).click();
      await option(choice).click();
    }
    async function send(): Promise<void> {
      await press("Escape");
      await box().focus();
      await page.keyboard.type("Go");
      await press("Enter");
    }
    const sent = () => bridge.requests("runs.submit").map(({ runSettings }) => runSettings);

    await button("Run settings").click();
    await choose("Work style", "With workers");
    await button("Worker model: Same as the run").click();
    await option("QUICK").waitFor();
    // Counting does not wait, so QUICK has to be visible first; otherwise a list that is still
    // empty would pass. A model of the other provider is not offered as a worker here.
    expect(await option("CLOUD").count()).toBe(0);
    await option("QUICK").click();
    await choose("Answers", "Short");
    await send();
    const orchestration = { strategy: "delegated", delegateModel: "codex:quick" };
    await expect.poll(sent).toMatchObject([{ orchestration, brevity: "terse" }]);
    await expect.poll(written).toBe("");

    await button("Run settings").click();
    await choose("Work style", "On its own");
    await choose("Answers", "Standard");
    await send();
    // Waits for the second submission and looks at both: the first differs from the usual
    // settings, and the second, after both choices were taken back, counts as default again.
    await expect.poll(() => sent().map((settings) => isDefaultRunSettings(settings))).toEqual([false, true]);

    // With this model in the lead, delegating is still listed but cannot be chosen.
    await page.getByTestId("model-picker").click();
    await option("CLOUD").click();
    await button("Run settings").click();
    await page.getByRole("combobox", { name: "Work style" }).click();
    await page.getByRole("option", { name: "With workers", disabled: true }).waitFor();
  });

  test("a mode that was chosen just before the thread's tab closes is kept", async () => {
    await openThread();
    // Click and key happen in one call, so the page gets no time between them to finish the
    // request. Two separate calls from the test would leave a gap in which the mode could be
    // stored before the tab closes.
    await page.getByRole("radio", { name: "Plan" }).evaluate((radio: HTMLElement, thread) => {
      radio.click();
      const tab = document.getElementById(`thread-tab-${thread}`)!;
      tab.dispatchEvent(new KeyboardEvent("keydown", { key: "Delete", bubbles: true }));
    }, THREAD);
    await expect.poll(() => bridge.requests("runs.setMode")).toEqual([{ threadId: THREAD, mode: "planning" }]);
  });

  test("words of a comment go where the caret is, also after the larger editor was open", async () => {
    runs = [conversationRun({ id: id(4), prompt: "Hello" })];
    const comment = {
      id: id(8),
      threadId: THREAD,
      source: "comment" as const,
      authorExternalId: null,
      authorName: "Ada",
      authorAvatarUrl: null,
      body: "kind ",
      occurredAt: new Date().toISOString(),
      attachments: [] as [],
      metadata: {},
    };
    bridge.answers["threads.comments"] = () => ({ comments: [comment] });
    await openThread();
    await page.keyboard.type("Be to hats");
    await button("Expand prompt editor").click();
    await button("Done").click();
    await expect.poll(() => box().evaluate((field) => field === document.activeElement)).toBe(true);
    // Three steps from the start put the caret behind "Be ". The comment's words end in a blank,
    // so they fit in front of "to hats". The focus had to be back in the box first, or these keys
    // would go elsewhere.
    await press("Home", ...Array(3).fill("ArrowRight"));
    await page.getByText("kind").hover();
    await button("Use in prompt").click();
    await expect.poll(written).toBe("Be kind to hats");
  });

  test("brings earlier prompts back with the arrows, and sends the last one again on a word", async () => {
    // A prompt that was merged into another run still counts as one the person wrote. It is the
    // newest here, so the arrows give it first and the retry below sends it.
    const taken = { status: "merged", parentRunId: id(4), submittedAt: new Date(3) } as const;
    runs = [
      conversationRun({ id: id(7), prompt: "Third", ...taken }),
      conversationRun({ id: id(4), prompt: "Second", submittedAt: new Date(2) }),
      conversationRun({ id: id(6), prompt: "/goal status", submittedAt: new Date(1) }),
      conversationRun({ id: id(3), prompt: "/help me", submittedAt: new Date(0) }),
    ];
    await openThread();
    await press("ArrowUp");
    expect(await written()).toBe("Third");
    await press("ArrowUp");
    expect(await written()).toBe("Second");
    await press("ArrowUp");
    expect(await written()).toBe("/goal status");
    await press("ArrowUp");
    // As it has to be written to be sent like that.
    expect(await written()).toBe("//help me");
    // Three steps down lead from the oldest of the four prompts back to the newest, and Escape
    // leaves the history with the box as empty as it was before.
    await press("ArrowDown", "ArrowDown", "ArrowDown", "Escape");
    expect(await written()).toBe("");
    await page.keyboard.type("/retry");
    // Escape comes first to close the suggestions, so that Enter carries out the command as it is
    // written.
    await press("Escape", "Enter");
    await expect.poll(() => bridge.requests("runs.submit").map(({ intent }) => intent.prompt)).toEqual(["Third"]);
  });
});
