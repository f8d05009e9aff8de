import { describe, expect, test, vi } from "vitest";
import type { OperationName } from "#ipc/operations.ts";
import { registeredRoutes } from "#test/registered-routes.ts";

const ID = "9b2f6a10-0000-4000-8000-00000000000a";
const OTHER = "9b2f6a10-0000-4000-8000-00000000000b";

/**
 * The inner matcher leaves `acceptance` open, so the same helper fits refused reads and refused
 * mutations.
 */
const refused = (message: string) => ({ ok: false, error: expect.objectContaining({ code: "rejected", message }) });

const unavailable = (message: string) => ({ error: { code: "unavailable", message } });
// Two kinds of answer are expected: an unavailable error where the service is essential, and a
// neutral value where a window can go on without it. `app.previewHttps.trust` is the exception: it
// throws a plain error and, as a mutation, reports an unknown acceptance.
test.each<[OperationName, object, object]>([
  ["app.storage.usage", {}, unavailable("Storage is unavailable.")],
  ["app.storage.reclaim", { workspaceId: ID }, unavailable("Storage cleanup is unavailable.")],
  ["app.storage.removeEarlier", { path: "/data" }, unavailable("Storage cleanup is unavailable.")],
  ["app.backup.export", {}, unavailable("Backups are unavailable.")],
  ["app.backup.restore", {}, unavailable("Backups are unavailable.")],
  ["app.capturePreview", { frameKey: ID, format: "png" }, unavailable("Native preview capture is unavailable.")],
  ["app.controller.status", {}, unavailable("Controller recovery is unavailable.")],
  ["app.controller.retry", {}, unavailable("Controller recovery is unavailable.")],
  ["app.previewHttps.status", {}, { value: { ready: false, trusted: false, port: null, notice: null } }],
  [
    "app.previewHttps.trust",
    {},
    { error: { code: "failed", message: "Local HTTPS is unavailable.", acceptance: "unknown" } },
  ],
  ["app.update.status", {}, { value: { ready: false, version: null } }],
  ["app.update.restart", {}, { value: { restarting: false } }],
  ["app.window.describe", {}, unavailable("Window details are unavailable.")],
  ["app.window.prepareTabDrag", {}, { value: null }],
  ["app.window.tabDragStarted", { threadId: ID, detachable: true }, { value: null }],
  ["app.window.tabDragEnded", { accepted: false }, { value: { detached: false } }],
  ["app.window.close", {}, { value: null }],
  [
    "app.sandboxedFrame",
    { kind: "wireframe", document: "<p>" },
    unavailable("Sandboxed documents are not served on the app scheme."),
  ],
])("without its service, %s answers all the same", async (name, request, answer) => {
  expect(await registeredRoutes().invoke(name, request)).toMatchObject(answer);
});

// The last row has no scheme at all, and must be refused rather than completed to a web address.
test.each([
  ["https://example.com/", true],
  ["mailto:ada@example.com", true],
  ["ftp://example.com/", false],
  ["file:///etc/passwd", false],
  ["example.com", false],
])("a link to %s opens: %s", async (url, opens) => {
  const { invoke, opened } = registeredRoutes();
  const reply = await invoke("app.openExternal", { url });
  expect(reply).toEqual(opens ? { ok: true, value: null } : refused("Only web and mail links can be opened."));
  // The reply alone would not show a link that was opened before the refusal, so the opened ones
  // are checked as well.
  expect(opened).toEqual(opens ? [url] : []);
});

test("a forum attachment opens when it is stored here", async () => {
  const { invoke, worker, opened } = registeredRoutes({ forumAttachment: null });
  expect(await invoke("forum.openAttachment", { id: ID })).toEqual(refused("That attachment is not on this device."));
  // The same routes now find the attachment, so the only difference between the two calls is the
  // controller's answer.
  worker.answers.forumAttachment = { mediaType: "text/html", filename: "a.html", byteSize: 1 };
  await invoke("forum.openAttachment", { id: ID });
  // One entry after two calls proves that the refused one opened nothing.
  expect(opened).toEqual([ID]);
});

describe("a folder", () => {
  // The project as the controller gives it. Windows get it flattened: `includeUntracked` is inside
  // `grant` here and at the top level in the replies.
  const project = {
    id: ID,
    name: "Shop",
    slug: "shop",
    grant: { kind: "folder", hostPath: "/work/shop", remoteHost: null, includeUntracked: true },
  };
  // Strings keep large values exact: 9007199254740993 is 2^53 + 1, which a JavaScript number would
  // round to 9007199254740992.
  const identity = { device: "16777220", inode: "9007199254740993" };
  // The controller's answer to an inspection. `root` and `identity` are the two parts that the
  // route treats apart from the rest.
  const preflight = {
    root: "/work/shop",
    identity,
    name: "shop",
    layout: { kind: "folder", repos: [] },
    envFiles: [],
    envFilesTruncated: false,
    projectId: null,
  };
  const expired = refused("That folder choice expired. Choose the folder again.");

  // Picks a folder before the test proper, so that each caller starts with a remembered choice
  // that nobody has inspected. Answers passed in are added to the inspection or replace it.
  const picking = async (answers: Parameters<typeof registeredRoutes>[0] = {}) => {
    const routes = registeredRoutes(
      { inspectFolder: preflight, ...answers },
      { chooseFolder: async () => "/work/shop" },
    );
    const picked = await routes.invoke("projects.pick", {});
    return { ...routes, selectionId: picked.ok ? (picked.value as { selectionId: string }).selectionId : "" };
  };

  test("is named after its last part, and a cancelled choice is none", async () => {
    // Without a replacement the dialog gives no path, which stands for a person who cancels.
    expect(await registeredRoutes().invoke("projects.pick", {})).toEqual({ ok: true, value: null });
    const root = registeredRoutes({}, { chooseFolder: async () => "/" });
    expect(await root.invoke("projects.pick", {})).toMatchObject({ value: { path: "/", name: "Folder" } });
  });

  test("becomes a project once, and can be tried again when it was refused", async () => {
    // An answer may be a function, and one that throws plays a controller that fails the
    // operation.
    const { invoke, worker, selectionId } = await picking({
      grantFolder() {
        throw new Error("That folder is in use.");
      },
    });
    const request = { selectionId, includeUntracked: true };
    // The grant fails before the route gets to forget the choice, so the same id still works in
    // the next attempt.
    expect(await invoke("projects.choose", request)).toMatchObject({ ok: false });
    worker.answers.grantFolder = project;
    expect(await invoke("projects.choose", request)).toMatchObject({ value: { id: ID, includeUntracked: true } });
    // The request has no name, and the strict comparison would also notice a `name` key that holds
    // undefined.
    expect(worker.inputs.at(-1)).toStrictEqual({ path: "/work/shop", includeUntracked: true });
    // The successful attempt used the choice up, so its id now counts as expired.
    expect(await invoke("projects.choose", request)).toEqual(expired);
  });

  test("takes a project's place only after the person has looked it through", async () => {
    const { invoke, worker, selectionId } = await picking({ reconnectProject: project });
    const request = { projectId: ID, selectionId };
    const notReviewed = refused(
      "That folder choice expired or has not been reviewed. Choose and review the folder again.",
    );
    // The path is already known at this point; what is lacking is the identity, which only an
    // inspection stores.
    expect(await invoke("projects.reconnect", request)).toEqual(notReviewed);

    // What the window may see: `root` comes back as `path`, and the identity is left out. The
    // exact comparison below would fail if it were passed on.
    const { root: path, identity: _kept, ...shown } = preflight;
    expect(await invoke("projects.inspect", { selectionId })).toEqual({
      ok: true,
      value: { ...shown, path, selectionId },
    });
    expect(await invoke("projects.reconnect", request)).toMatchObject({ value: { id: ID } });
    // The expected identity was never in a request or reply. It comes from what main stored during
    // the inspection.
    expect(worker.inputs.at(-1)).toStrictEqual({ projectId: ID, path, expected: identity });
    // A reconnected choice is forgotten with its review, so repeating the request gives the same
    // refusal as before the inspection.
    expect(await invoke("projects.reconnect", request)).toEqual(notReviewed);
  });

  test("takes the place of a restored project's without a choice only while it awaits that", async () => {
    const details = { ...project, createdAt: "", threadCount: 1, lastUsedAt: null, liveRunCount: 0 };
    const { invoke, worker } = registeredRoutes({
      inspectFolder: preflight,
      reconnectProject: project,
      projectDetails: [{ ...details, folder: { state: "restored", message: "From a backup." } }],
    });
    // A null selection sends the route to the project's own recorded path instead of a picked
    // folder.
    const request = { projectId: ID, selectionId: null };
    expect(await invoke("projects.reconnect", request)).toMatchObject({ value: { id: ID } });
    // Path and identity come from a fresh inspection of the recorded place, since there was no
    // review to take them from.
    expect(worker.inputs.at(-1)).toStrictEqual({ projectId: ID, path: "/work/shop", expected: identity });
    // Only the state changes. The folder could still be inspected, yet `replaced` does not allow a
    // reconnection without a choice.
    worker.answers.projectDetails = [{ ...details, folder: { state: "replaced", message: "Another one." } }];
    expect(await invoke("projects.reconnect", request)).toMatchObject({ ok: false });
  });

  test("of a project is looked through under a new choice", async () => {
    const { invoke, context } = await picking({ assertProjectGrant: { path: "/work/shop" } });
    const reply = await invoke("projects.inspect", { projectId: ID });
    const { selectionId } = (reply as unknown as { value: { selectionId: string } }).value;
    expect(context.selections.get(selectionId)).toBe("/work/shop");
    // The new id knows the path but carries no review, although the folder was just inspected.
    // Reconnecting with it takes another inspection, by that id.
    expect(context.selections.reviewed(selectionId)).toBeNull();
  });

  test("receives a template that is published", async () => {
    const template = { id: "shop", slug: "shop", name: "Web shop", description: null, examplePrompts: [], repos: [] };
    // The declared return type leaves room for the null that a later step of this test returns.
    const chooseFolder = vi.fn(async (): Promise<string | null> => "/work");
    const { invoke, worker } = registeredRoutes(
      { listTemplates: [template], createProjectFromTemplate: { project, thread: { id: OTHER } } },
      { chooseFolder },
    );
    expect(await invoke("templates.use", { templateId: "blog" })).toEqual(refused("That template is not published."));
    // The thread's id arrives nested in the controller's answer and leaves as a plain `threadId`.
    expect(await invoke("templates.use", { templateId: "shop" })).toMatchObject({ value: { threadId: OTHER } });
    // A single call means that the unpublished `blog` was refused without a dialog. The dialog
    // gets the template's name, not its id.
    expect(chooseFolder.mock.calls).toEqual([[{ template: "Web shop" }]]);
    expect(worker.inputs.at(-1)).toEqual({ templateId: "shop", parentPath: "/work" });

    chooseFolder.mockResolvedValue(null);
    // Clears the record of the earlier calls, so that the last check sees the cancelled attempt
    // alone.
    worker.asked.length = 0;
    expect(await invoke("templates.use", { templateId: "shop" })).toEqual({ ok: true, value: null });
    // The list is read before the dialog opens; creating the project must not follow a cancelled
    // one.
    expect(worker.operations).toEqual(["listTemplates"]);
  });
});

describe("secrets are sealed before the controller hears of them", () => {
  // Facts travel beside the sealed text in the clear. They hold names and whether there is a
  // token, but no values.
  const local = { kind: "local", hasToken: false, headerNames: [] };
  const remote = { kind: "remote", envNames: [] };

  // The columns are the title, the operation, the window's request, the readable part of the
  // controller's input, and the JSON text that is sealed. In the first row ` k ` is trimmed to `k`
  // and the blank `EMPTY` disappears from both the names and the payload. In the second, an
  // environment makes the connection local even when empty, and the access token beside it is
  // dropped.
  test.each<[string, OperationName, object, object, string]>([
    [
      "variables without a value are left out",
      "mcp.connect",
      { typeId: "figma", environment: { KEY: " k ", EMPTY: "  " } },
      { typeId: "figma", authMethod: "manual_env", facts: { ...local, envNames: ["KEY"] } },
      '{"kind":"local","environment":{"KEY":"k"}}',
    ],
    [
      "no variables are a local connection too",
      "mcp.connect",
      { typeId: "figma", environment: {}, accessToken: "t" },
      { typeId: "figma", authMethod: "manual_env", facts: { ...local, envNames: [] } },
      '{"kind":"local","environment":{}}',
    ],
    [
      "a blank token is none",
      "mcp.connect",
      { typeId: "linear", accessToken: "  " },
      { typeId: "linear", authMethod: "manual_bearer", facts: { ...remote, hasToken: false, headerNames: [] } },
      '{"kind":"remote"}',
    ],
    [
      "a token comes before the headers",
      "mcp.createCustom",
      {
        kind: "remote",
        name: "Docs",
        description: " ",
        mcpServerUrl: "https://d",
        headers: { "X-Key": "h" },
        accessToken: "t",
      },
      { kind: "remote", name: "Docs", mcpServerUrl: "https://d", facts: { hasToken: true, headerNames: ["X-Key"] } },
      '{"kind":"remote","accessToken":"t","headers":{"X-Key":"h"}}',
    ],
    [
      "a local server's command is no secret",
      "mcp.createCustom",
      { kind: "local", name: "Docs", description: "Mine", command: ["docs"] },
      { kind: "local", name: "Docs", description: "Mine", command: ["docs"], envNames: [] },
      '{"kind":"local","environment":{}}',
    ],
  ])("%s", async (_name, operation, request, input, payload) => {
    const { invoke, worker } = registeredRoutes();
    await invoke(operation, request);
    // Sealing is plain base64 in these tests, so the sealed text can be compared exactly,
    // including the order of its keys. The strict comparison also proves that a blank description
    // is left out instead of sent as undefined.
    expect(worker.inputs).toStrictEqual([{ ...input, ciphertext: btoa(payload) }]);
  });

  test("credentials that can't be stored together are refused", async () => {
    const { invoke, worker } = registeredRoutes();
    // Eight values of 20,000 characters make 160,000 together, which is too much for one sealed
    // payload.
    const headers = Object.fromEntries(Array.from({ length: 8 }, (_, index) => [`X-${index}`, "h".repeat(20_000)]));
    expect(await invoke("mcp.connect", { typeId: "linear", headers })).toEqual(
      refused("These credentials are too long to be kept together. Enter fewer or shorter values. Nothing was saved."),
    );
    // The refusal comes before the controller is asked, which is what makes "Nothing was saved."
    // true.
    expect(worker.asked).toEqual([]);
  });

  // These three hold the fields that pass through unchanged; each row adds the secret and expects
  // its sealed form in its place.
  const secret = { threadId: ID, app: "web", name: "API_KEY", scope: "thread" };
  const answer = { runId: ID, token: "t", scope: "project" };
  const credential = { engine: "api", provider: "openai", label: "Mine" };
  // For the 1Password token, three requests must stay distinct: a value is trimmed and sealed, a
  // blank or null one sends `ciphertext: null`, and a request without the field sends no
  // `ciphertext` key. The strict comparison tells the last two apart.
  test.each<[OperationName, object, object]>([
    ["sandboxSecrets.save", { ...secret, value: "v" }, { ...secret, ciphertext: btoa("v") }],
    ["runs.saveSandboxSecret", { ...answer, repo: ".", value: "v" }, { ...answer, repo: ".", ciphertext: btoa("v") }],
    ["aiCredentials.create", { ...credential, value: "k" }, { ...credential, ciphertext: btoa("k") }],
    [
      "projects.onePassword.update",
      { projectId: ID, serviceAccountToken: " t " },
      { projectId: ID, ciphertext: btoa("t") },
    ],
    ["projects.onePassword.update", { projectId: ID, serviceAccountToken: "  " }, { projectId: ID, ciphertext: null }],
    ["projects.onePassword.update", { projectId: ID, serviceAccountToken: null }, { projectId: ID, ciphertext: null }],
    ["projects.onePassword.update", { projectId: ID, vaultId: null }, { projectId: ID, vaultId: null }],
  ])("%s %j", async (operation, request, input) => {
    const { invoke, worker } = registeredRoutes();
    await invoke(operation, request);
    expect(worker.inputs).toStrictEqual([input]);
  });

  test("a value of several lines goes nowhere", async () => {
    const { invoke, worker } = registeredRoutes();
    const value = "one\ntwo";
    // The saved secret has a name to put before the message; the answer to a run carries none, so
    // its message stands alone.
    expect(await invoke("sandboxSecrets.save", { ...secret, value })).toEqual(
      refused("API_KEY: Values must be a single line."),
    );
    expect(await invoke("runs.saveSandboxSecret", { ...answer, value })).toEqual(
      refused("Values must be a single line."),
    );
    expect(worker.asked).toEqual([]);
  });

  test("nothing reaches the controller when the keychain would keep it as plain text", async () => {
    // The third argument replaces the keychain's report of how it stores values; everything else
    // stays as in the tests above.
    const { invoke, worker } = registeredRoutes({}, {}, { backend: () => "basic_text" });
    // The custom server has no secret in its request and is refused all the same, because even its
    // empty environment would have to be sealed.
    const requests: [OperationName, object][] = [
      ["mcp.connect", { typeId: "linear", accessToken: "t" }],
      ["mcp.createCustom", { kind: "local", name: "Docs", command: ["docs"] }],
      ["aiCredentials.create", { ...credential, value: "k" }],
      ["sandboxSecrets.save", { ...secret, value: "v" }],
      ["runs.saveSandboxSecret", { ...answer, value: "v" }],
      ["projects.onePassword.update", { projectId: ID, serviceAccountToken: "t" }],
    ];
    for (const [operation, request] of requests) {
      // The acceptance matters as much as the code: it tells the window that the change surely did
      // not happen.
      expect(await invoke(operation, request)).toMatchObject({
        error: { code: "rejected", acceptance: "rejected", message: expect.stringContaining("Nothing was saved.") },
      });
    }
    // One worker serves the whole loop, so this single check covers every request in it.
    expect(worker.asked).toEqual([]);
  });
});

describe("a sign-in", () => {
  const connection = {
    id: ID,
    typeId: "linear",
    status: "connected",
    authMethod: "mcp_oauth",
    lastError: null,
    headerNames: [],
    createdAt: "",
    updatedAt: "",
    tools: null,
  };
  // What the controller answers once the sign-in is complete; the route hands it to the window
  // unchanged.
  const connected = { connection, test: { ok: true, toolCount: 3 } };

  test("opens the provider's page and waits for the connection", async () => {
    const url = "https://linear.example/authorize";
    // With `stranger` null there is nobody to ask about, so the page opens without a question.
    const { invoke, worker, opened } = registeredRoutes({
      startMcpOAuth: { flowId: OTHER, url, stranger: null },
      awaitMcpOAuth: connected,
    });
    expect(await invoke("mcp.authorize", { typeId: "linear", instanceUrl: "" })).toEqual({
      ok: true,
      value: connected,
    });
    expect(opened).toEqual([url]);
    // The empty `instanceUrl` is left out of the first input. The second one uses the flow id from
    // the start, which ties the waiting to this sign-in.
    expect(worker.inputs).toStrictEqual([{ typeId: "linear" }, { flowId: OTHER }]);
  });

  // The number is the index of the button the person presses: 0 declines and opens nothing, 1
  // agrees and opens the page.
  test.each([
    [0, []],
    [1, ["https://bank.example/authorize"]],
  ])("that gives somebody else the account needs a yes first (%i)", async (answer, links) => {
    const start = { flowId: OTHER, url: "https://bank.example/authorize", stranger: "hats.example" };
    const message = vi.fn(async () => answer);
    const { invoke, opened, worker } = registeredRoutes(
      { startMcpOAuth: start, awaitMcpOAuth: connected, cancelMcpOAuth: { cancelled: 1 } },
      { message },
    );
    await invoke("mcp.authorize", { typeId: "linear" });
    // The question names both sides: `hats.example` is the stranger as the controller gave it, and
    // `bank.example` is the host of the sign-in address.
    expect(message).toHaveBeenCalledWith(
      expect.objectContaining({ message: "Let hats.example use your account at bank.example?", cancel: 0 }),
    );
    expect(opened).toEqual(links);
    // A declined sign-in has already started at the controller, so it must be cancelled there; an
    // accepted one must not be.
    expect(worker.operations.includes("cancelMcpOAuth")).toBe(answer === 0);
  });

  // The rule is narrower than for ordinary links: `app.openExternal` accepts a mail address, but a
  // sign-in page must be on the web. The second row shows that the case of the scheme makes no
  // difference.
  test.each(["mailto:ada@example.com", "MAILTO:ada@example.com", "file:///x"])("does not open %s", async (url) => {
    const { invoke, worker, opened } = registeredRoutes({ startMcpOAuth: { flowId: OTHER, url, stranger: null } });
    const request = { name: "Docs", description: "", mcpServerUrl: "https://d" };
    expect(await invoke("mcp.authorizeCustom", request)).toEqual(
      refused("The provider’s sign-in page is not a web link."),
    );
    // The start has to be asked, since the address comes from its answer. It is the only input, so
    // the route does not go on to wait for a connection. The empty description is left out here
    // too.
    expect(worker.inputs).toStrictEqual([{ custom: { name: "Docs", mcpServerUrl: "https://d" } }]);
    expect(opened).toEqual([]);
  });
});
