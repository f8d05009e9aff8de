/*
 * Drives the built window in Chromium against a scripted bridge, so that each test decides what
 * the program behind the window answers. Before each test a new bridge gets answers for a
 * connected program without threads, projects or keys. A test then replaces or adds entries in
 * `bridge.answers`, calls `open()`, and works the page by roles, names and texts as a person
 * would. The answers are functions, so a variable that they read can change in the middle of a
 * test, and the page sees it with its next request. What the page sent is checked through
 * `bridge.requests()`.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { ApiCredentialSummary } from "#ipc/ai-credentials.ts";
import { DEFAULT_PREFERENCES } from "#ipc/app.ts";
import type { GithubSettings } from "#ipc/github.ts";
import type { ProjectDetails } from "#ipc/projects.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { classifierStatus, model, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * The blanks at both ends are on purpose: the test expects the key to be sent just as it was
 * typed.
 */
const KEY = " sk-made-up ";

describeWith("Chromium", "the settings", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  // The keychain of the scripted program. The answers for listing, creating and deleting share it,
  // and it starts empty for each test.
  let keys: ApiCredentialSummary[];

  beforeEach(() => {
    keys = [];
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "classifier.status": () => classifierStatus(),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "aiCredentials.list": () => keys,
      "aiCredentials.create": ({ provider, label, baseUrl = null }) => {
        const now = new Date().toISOString();
        // The secret value of the request is not taken over, as in a summary: what the page reads
        // back tells about a key without holding it.
        const made = { id: crypto.randomUUID(), engine: "api", kind: "api-key", provider, label, baseUrl } as const;
        keys = [...keys, { ...made, createdAt: now, updatedAt: now }];
        // The line before has just added one, so the last entry is there.
        return keys.at(-1)!;
      },
      "aiCredentials.delete": ({ id }) => {
        keys = keys.filter((key) => key.id !== id);
        return { deleted: true };
      },
      "aiCredentials.test": () => ({ ok: true, modelTried: "mini" }),
    });
  });
  // A test calls this after it has set the answers for the first load. It also fills `page`, on
  // which the three helpers below rely, so none of them works before it.
  const open = async () => {
    page = await app.open({ prepare: (page) => bridgePage(page, bridge, { isFirstStart: true }) });
  };
  // Without the exact match, "Continue" would also find "Continue without setting up", and
  // "Remove" any longer name that holds the word.
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const subject = (name: string) => page.getByRole("region", { name, exact: true });
  // Reads the value of whatever has the focus, which tells an input by its content. It is meant
  // for inputs: another element has no such value.
  const focused = () => page.evaluate(() => (document.activeElement as HTMLInputElement).value);

  test("whoever starts for the first time is led through the set-up, once", async () => {
    // Ollama is there but does not run, and starting it is the one recovery on offer. Together
    // with a classifier that has no selection, this leaves nothing ready.
    bridge.answers["provider.status"] = () => providerStatus({ ollama: { state: "not-running", recovery: ["start"] } });
    bridge.answers["classifier.status"] = () => classifierStatus({ selection: null });
    await open();
    await page.getByText("No AI is ready yet.").waitFor();
    await button("Continue without setting up").waitFor();

    // The first attempt fails, and its message has to appear within the region of the providers,
    // not just somewhere on the page.
    bridge.answers["provider.start"] = () => fail("failed", "Ollama could not be opened.");
    await button("Start Ollama").click();
    await subject("AI providers").getByRole("alert").getByText("Ollama could not be opened.").waitFor();
    // The second attempt changes the other answers while it runs. The page therefore sees a ready
    // Ollama and its model when it asks for the status again after the start, not before.
    bridge.answers["provider.start"] = () => {
      bridge.answers["provider.status"] = () => providerStatus({ ollama: { state: "ready" } });
      const mini = { engineId: "api:custom-openai/mini", provider: "ollama", modelId: "mini", label: "Mini" } as const;
      const options = [{ ...mini, groupLabel: "Local models" as const, recommended: true }];
      bridge.answers["classifier.status"] = () => classifierStatus({ selection: null, options });
      // Choosing changes nothing in `classifier.status`, which goes on telling of no selection.
      // Here the answer to the choice itself brings the news.
      bridge.answers["classifier.select"] = () => classifierStatus({ options });
      return null;
    };
    await button("Start Ollama").click();
    // The click waits until the button is there, and so for the new status to arrive.
    await button("Choose a model").click();
    await page.getByRole("option", { name: "Mini" }).click();
    await button("Continue").click();
    await page.getByRole("heading", { name: "Open a folder to begin" }).waitFor();

    // What localStorage holds outlives a reload, such as the mark that `rememberSetupLeft()` sets.
    // The bridge still plays a first start, yet the set-up must not come again.
    await page.reload();
    await page.getByRole("heading", { name: "Open a folder to begin" }).waitFor();
    await page.getByRole("link", { name: "Set up" }).click();
    await page.getByRole("heading", { name: "Settings" }).waitFor();
    expect(await page.title()).toBe("Settings");
  });

  test("a key goes into the keychain and stays nowhere in the window", async () => {
    await open();
    await page.getByRole("radio", { name: "API key" }).click();
    await page.getByRole("combobox", { name: "Your API provider" }).waitFor();
    await page.getByRole("link", { name: "Settings" }).click();

    await button("Add an API key").click();
    // Nothing was clicked since the dialog was asked for, so these letters arrive only if the
    // search has taken the focus by itself.
    await page.keyboard.type("zai");
    // The list follows the typing with a delay, hence the polling. The whole list is compared:
    // "zai" must find "Z.AI Coding Plan" in spite of the dot, and nothing beside it.
    await expect.poll(() => page.getByRole("option").allTextContents()).toEqual(["Z.AI Coding Plan"]);
    await page.getByRole("combobox", { name: "Find a provider" }).fill("gem");
    await page.keyboard.press("Enter");
    // Enter takes the provider that was found and moves on to the name of the key, which is
    // already filled in.
    await expect.poll(focused).toBe("Google Gemini key");
    // These blanks go into the name of the key. The request below still has to carry "Google
    // Gemini key" without them.
    await page.keyboard.type("  ");
    const field = page.getByLabel("API key", { exact: true });
    await field.fill(KEY);

    // Keeps the working answer from `beforeEach`, to put it back once the refusal has been seen.
    const create = bridge.answers["aiCredentials.create"]!;
    bridge.answers["aiCredentials.create"] = () => fail("rejected", "The keychain is locked.", "rejected");
    await page.keyboard.press("Enter");
    await page.getByRole("alert").getByText("The keychain is locked.").waitFor();
    // After a refusal the key is still in its field, so that the person can try again without
    // typing it a second time.
    expect(await field.inputValue()).toBe(KEY);
    bridge.answers["aiCredentials.create"] = create;
    await button("Save key").click();
    await page.getByRole("dialog").waitFor({ state: "detached" });
    // The refused attempt came before, so the last request is the one that was kept.
    expect(bridge.requests("aiCredentials.create").at(-1)).toEqual({
      engine: "api",
      provider: "google",
      label: "Google Gemini key",
      value: KEY,
    });
    // The new key may make a provider ready.
    await expect.poll(() => bridge.requests("provider.status")).toContainEqual({ check: true });
    // This function runs in the window and cannot reach `KEY`, so it returns all the markup and
    // storage as one text and the comparison happens out here. Searching for the trimmed key finds
    // it with its blanks or without.
    const kept = () => document.documentElement.outerHTML + JSON.stringify({ ...localStorage, ...sessionStorage });
    expect(await page.evaluate(kept)).not.toContain(KEY.trim());

    await button("Test Google Gemini key").click();
    await page.getByText("Google Gemini key works").waitFor();
    await button("Delete Google Gemini key").click();
    await button("Delete credential").click();
    await subject("API keys").getByText("No key on this Mac.").waitFor();
    expect(keys).toEqual([]);
  });

  test("new threads start with what the person chose, and each choice is saved at once", async () => {
    // The saved preferences of the scripted program. A patch is merged into them and the whole is
    // returned, so fields that a patch does not name keep their values.
    let preferences = {
      ...DEFAULT_PREFERENCES,
      defaultModelSelection: { kind: "model" as const, engineId: "codex:one" },
    };
    bridge.answers["app.preferences.get"] = () => preferences;
    bridge.answers["app.preferences.patch"] = (patch) => {
      preferences = { ...preferences, ...patch } as typeof preferences;
      return preferences;
    };
    bridge.answers["provider.status"] = () =>
      providerStatus({ codex: { state: "ready", models: [model("codex:one", { label: "One" })] } });
    // Without a classifier model the mode "Auto" cannot be chosen, and the page has to say why.
    bridge.answers["classifier.status"] = () => classifierStatus({ selection: null });
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("link", { name: "Thread defaults" }).click();
    await page.getByText("Auto: Choose a classifier model in setup to use Auto.").waitFor();
    expect(await page.getByRole("radio", { name: "Auto" }).isDisabled()).toBe(true);
    await page.getByText("One", { exact: true }).waitFor();

    await page.getByRole("radio", { name: "Plan" }).click();
    await button("Forget the model").click();
    await page.getByText("None picked yet").waitFor();
    // The whole list is compared: two choices make two requests in their order, each with nothing
    // but the field that changed. The mode shown as "Plan" is saved as "planning".
    expect(bridge.requests("app.preferences.patch")).toEqual([
      { defaultModeSetting: "planning" },
      { defaultModelSelection: null },
    ]);
    // Counting does not wait, so this has to follow the wait for "None picked yet".
    expect(await button("Forget the model").count()).toBe(0);
  });

  test("what threads do on GitHub by themselves is switched at once, and back when it can't be saved", async () => {
    // Builds a full answer around the one switch under test. Its entry in `registry` gives the
    // switch the name by which the test finds it.
    const settings = (autoFixFailingCi: boolean): GithubSettings => ({
      cli: { state: "signed-out", login: null, message: "Run `gh auth login` in a terminal." },
      capabilities: { autoFixFailingCi, addressReviewComments: true },
      registry: [{ id: "autoFixFailingCi", label: "Auto-fix failing CI", description: "It pushes a fix." }],
    });
    bridge.answers["github.settings.get"] = () => settings(true);
    bridge.answers["github.settings.patch"] = () => fail("failed", "The disk is full.");
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("link", { name: "GitHub" }).click();
    await page.getByRole("status").getByText("Run `gh auth login` in a terminal.").waitFor();
    const fix = page.getByRole("switch", { name: "Auto-fix failing CI" });
    await fix.click();
    await page.getByRole("alert").getByText("Could not save this change.").waitFor();
    // The alert has been waited for, so the switch must be back at what is saved, which is still
    // true.
    expect(await fix.isChecked()).toBe(true);

    bridge.answers["github.settings.patch"] = () => settings(false);
    await fix.click();
    await expect.poll(() => fix.isChecked()).toBe(false);
    // Both clicks asked for false. Had the switch stayed off after the failure, the second click
    // would have asked for true.
    expect(bridge.requests("github.settings.patch")).toEqual(Array(2).fill({ autoFixFailingCi: false }));
    const ready = { state: "ready", login: "ada", message: null } as const;
    // The sign-in happened outside the window, so the page learns of it when "Check again" makes
    // it ask anew.
    bridge.answers["github.settings.get"] = () => ({ ...settings(false), cli: ready });
    await button("Check again").click();
    await page.getByText("Signed in as @ada.").waitFor();
  });

  test("a desktop without a keychain says where it finds keys, and takes none", async () => {
    // No other test here answers this request. One variable is set and one is not, so the page has
    // to tell both cases.
    bridge.answers["aiCredentials.variables"] = () => [
      { provider: "openai", name: "OPENAI_API_KEY", isSet: true },
      { provider: "anthropic", name: "ANTHROPIC_API_KEY", isSet: false },
    ];
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await subject("API keys").getByText("in the variable OPENAI_API_KEY").waitFor();
    expect(await button("Add an API key").count()).toBe(0);
    // Anthropic's variable is not set, so choosing it has to show the command for a terminal.
    // `read -rs` takes the key without showing it there.
    await page.getByRole("combobox", { name: "Your API provider" }).click();
    await page.getByRole("option", { name: "Anthropic" }).click();
    await page.getByText("read -rs ANTHROPIC_API_KEY").waitFor();
  });

  // A project in good order: a git folder that is available, with two threads and no run. `more`
  // is spread last and so wins over these facts. Each call makes a new id, even for the same name.
  const project = (name: string, more: Partial<ProjectDetails> = {}): ProjectDetails => ({
    id: crypto.randomUUID(),
    name,
    slug: name,
    path: `/ada/${name}`,
    displayPath: `~/${name}`,
    kind: "git",
    remoteHost: null,
    isDefault: false,
    includeUntracked: true,
    untrackedApplicable: true,
    addedAt: "2026-05-01T00:00:00Z",
    lastUsedAt: null,
    threadCount: 2,
    liveRunCount: 0,
    folder: { state: "available" },
    ...more,
  });

  test("a project's own apps file can count again after another environment was made the default", async () => {
    // `path` names the file that counts and `overruled` the one that does not. The answer after
    // "Use the file" has `apps.yml` as its path and overrules nothing.
    const apps = { state: "found" as const, path: "tarn.apps.yml", apps: [{ name: "api", port: 3000 }], services: [] };
    bridge.answers["projects.details"] = () => ({ projects: [project("shop")] });
    bridge.answers["projects.appsYaml"] = () => ({ ...apps, overruled: "apps.yml" });
    bridge.answers["projects.useAppsYaml"] = () => ({ ...apps, path: "apps.yml" });
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("link", { name: "Projects" }).last().click();
    await page.getByText("apps.yml in the folder says something else and does not count").waitFor();
    await button("Use the file").click();
    await page.getByText("Threads get api, as apps.yml says.").waitFor();
    expect(await button("Use the file").count()).toBe(0);
  });

  test("a project is removed once nothing runs there, and one without its folder can be reconnected", async () => {
    const lost = { state: "missing" as const, message: "The folder is not there." };
    // The two stand for different obstacles: "shop" has a run in progress, and "blog" is the
    // default but has lost its folder.
    let projects = [project("shop", { liveRunCount: 1 }), project("blog", { folder: lost, isDefault: true })];
    bridge.answers["projects.details"] = () => ({ projects });
    bridge.answers["projects.remove"] = ({ projectId }) => {
      projects = projects.filter(({ id }) => id !== projectId);
      return { removed: true, threadCount: 2 };
    };
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("link", { name: "Projects" }).last().click();
    await page.getByText("The folder is not there. Locate it to reconnect this project and its threads.").waitFor();
    // With two projects listed, removing is found in the menu of each and not as a button on the
    // page.
    expect(await button("Remove").count()).toBe(0);

    const askToRemove = async () => {
      await button("More for shop").click();
      await page.getByRole("menuitem", { name: "Remove…" }).click();
    };
    await askToRemove();
    await page.getByText("A run is in progress in this folder’s threads. Stop it, then remove the folder.").waitFor();
    expect(await button("Remove").isDisabled()).toBe(true);
    await button("Cancel").click();
    // The run ends without a reload, so the page has to ask for the projects again before it lets
    // the person remove one.
    projects = projects.map((one) => ({ ...one, liveRunCount: 0 }));
    await askToRemove();
    await page.getByText("Its 2 threads keep their history").waitFor();
    await button("Remove").click();
    await page.getByText("Removed “shop” from Tarnwick").waitFor();
    expect(await button("More for shop").count()).toBe(0);
    // It was the default beside another one, and is the last now.
    await button("Remove").click();
    // The button on the page and the one that confirms have the same name, and the confirming one
    // comes last.
    await button("Remove").last().click();
    await page.getByText("Open a folder to work in.").waitFor();
  });

  test("the person says with one press that a restored project's folder is where it was", async () => {
    const message = "This project came back from a backup.";
    let projects = [project("shop", { folder: { state: "restored", message } })];
    bridge.answers["projects.details"] = () => ({ projects });
    bridge.answers["projects.reconnect"] = (request) => {
      // The check has to come before the replacement below, which has a new id. Without a
      // selection, the folder stays the one that the project already names.
      expect(request).toEqual({ projectId: projects[0]!.id, selectionId: null });
      projects = [project("shop")];
      const { id, name, slug, path, kind, remoteHost, isDefault } = projects[0]!;
      return { id, name, slug, path, kind, remoteHost, isDefault };
    };
    await open();
    await page.getByRole("link", { name: "Settings" }).click();
    await page.getByRole("link", { name: "Projects" }).last().click();
    await page.getByText("Say whether ~/shop is still its folder").waitFor();
    await button("Use this folder").click();
    // The button goes once the page has read the project again and found its folder available.
    await button("Use this folder").waitFor({ state: "detached" });
  });
});
