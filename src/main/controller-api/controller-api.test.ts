/*
 * Drives main's API over a scripted worker, which answers from a table and records what it was
 * asked, so no controller process runs. The tests look in both directions: at the reply a window
 * gets after conversion, and at the inputs, options and messages that reached the worker. The
 * records at the top come in pairs, what the controller sends and what the window should see of
 * it, and the tests spread them to vary single fields. A change to a conversion therefore usually
 * means changing both halves of a pair.
 */
import { describe, expect, test } from "vitest";
import { DEFAULT_PREFERENCES } from "#ipc/app.ts";
import { UnavailableOperation } from "#ipc/envelope.ts";
import type { Port } from "#platform/types.ts";
import { ScriptedWorker } from "#test/scripted-worker.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { createControllerApi } from "./controller-api.ts";
import { displayPath } from "./project-records.ts";

/**
 * Three ids that differ in their last digit. ID serves as project and thread alike, OTHER as a run
 * or as the removed project, and GONE names a project that is in no list.
 */
const ID = "9b2f6a10-0000-4000-8000-00000000000a";
const OTHER = "9b2f6a10-0000-4000-8000-00000000000b";
const GONE = "9b2f6a10-0000-4000-8000-00000000000c";
const NOW = "2026-03-01T10:00:00.000Z";
/**
 * Passed in explicitly, because the default would read the account name and platform of the
 * machine that runs the tests.
 */
const ABOUT = { viewerName: "Ada", platform: "darwin", appVersion: "1.2.3" };

/**
 * An answer in the table is either a value or a function, which gets the operation's input and may
 * throw. The worker is returned too, so that a test can read what it recorded or replace an answer
 * halfway.
 */
function apiWith(answers: ScriptedWorker["answers"] = {}) {
  const worker = new ScriptedWorker(answers);
  return { worker, api: createControllerApi(worker, ABOUT) };
}

/**
 * The folder's data sits inside grant here, while the window gets path, kind and remoteHost side
 * by side with the name. The device, the instants and includeUntracked stay behind.
 */
const project = {
  id: ID,
  name: "Shop",
  slug: "shop",
  grant: { kind: "git", hostPath: "/work/shop", remoteHost: null, includeUntracked: false, device: "1" },
  removedAt: null,
  isDefault: true,
  createdAt: NOW,
};
const removed = { ...project, id: OTHER, name: "Old", slug: "old", removedAt: NOW, isDefault: false };
const shownProject = {
  id: ID,
  name: "Shop",
  slug: "shop",
  path: "/work/shop",
  kind: "git",
  remoteHost: null,
  isDefault: true,
};
const thread = {
  id: ID,
  projectId: ID,
  title: "Fix the cart",
  modeSetting: "auto",
  createdAt: NOW,
  updatedAt: NOW,
  archivedAt: null,
  runSettings: null,
};
const run = { id: OTHER, status: "running", engineId: "mock" };
/**
 * The controller's thread has no latestRun, starredAt or pinnedAt, yet the window gets null and
 * false for them instead of missing fields. The project's name and slug are not in the thread
 * either: they are looked up in the answer to listProjects.
 */
const shownThread = {
  id: ID,
  projectId: ID,
  projectName: "Shop",
  projectSlug: "shop",
  title: "Fix the cart",
  modeSetting: "auto",
  createdAt: NOW,
  updatedAt: NOW,
  archivedAt: null,
  latestRun: null,
  isStarred: false,
  isPinned: false,
};

describe("a controller's record becomes the window's", () => {
  test("projects without removed ones", async () => {
    const { api } = apiWith({ listProjects: [removed, project], renameProject: project });
    expect(await api["projects.list"]({})).toEqual([shownProject]);
    expect(await api["projects.rename"]({ projectId: ID, name: "Shop" })).toEqual(shownProject);
  });

  test("threads, named after their project even when that was removed or is unknown", async () => {
    // Belongs to the removed project, which the list of projects hides but which still gives its
    // thread the name Old. An instant in starredAt becomes isStarred: true, and null in pinnedAt
    // becomes isPinned: false.
    const asking = {
      ...thread,
      projectId: OTHER,
      latestRun: { ...run, prompt: "Go", error: null, attention: "reply" },
      hasRecap: true,
      starredAt: NOW,
      pinnedAt: null,
      place: "directory",
      startDir: "",
    };
    // Its project is in no list, so the window shows the fallback name Folder with the slug
    // folder.
    const lost = { ...thread, projectId: GONE, liveRunCount: 2, startDir: "web" };
    const { api, worker } = apiWith({ listProjects: [removed, project], listThreads: [thread, asking, lost] });
    expect(await api["threads.list"]({ projectId: undefined })).toEqual([
      shownThread,
      {
        ...shownThread,
        projectId: OTHER,
        projectName: "Old",
        projectSlug: "old",
        latestRun: {
          id: OTHER,
          status: "running",
          prompt: "Go",
          error: null,
          attention: "reply",
          pendingAsk: null,
          pendingAskRunId: null,
        },
        hasRecap: true,
        isStarred: true,
        place: "directory",
      },
      {
        ...shownThread,
        projectId: GONE,
        projectName: "Folder",
        projectSlug: "folder",
        liveRunCount: 2,
        startDir: "web",
      },
    ]);
    // Unlike toEqual, toStrictEqual tells a key that holds undefined from a missing key. The
    // projectId given as undefined must therefore be gone from the input, not merely empty.
    expect(worker.inputs[0]).toStrictEqual({});
  });

  // A running run shows as streaming. A replayed submission can also find a run that has already
  // ended, and then done and cancelled both show as preparing.
  test.each([
    ["queued", "queued"],
    ["running", "streaming"],
    ["preparing", "preparing"],
    ["done", "preparing"],
    ["cancelled", "preparing"],
  ])("a submitted run that is %s shows as %s", async (status, shown) => {
    const { api, worker } = apiWith({ submitRun: { run: { ...run, status }, replay: true } });
    const request = { runId: OTHER, threadId: ID, intent: { prompt: "Go" }, attachments: undefined };
    expect(await api["runs.submit"](request)).toEqual({ runId: OTHER, status: shown });
    // The controller compares a repeated request with the first one.
    expect(worker.inputs).toStrictEqual([{ runId: OTHER, threadId: ID, intent: { prompt: "Go" } }]);
  });

  // Each row holds a window operation, the worker's answers and the exact reply. Strict equality
  // also catches fields that should stay behind, such as requestHash or an attachment's byteSize.
  // A tool result that is absent from the answer has to arrive as null, since a missing key would
  // not pass.
  test.each([
    [
      "threads.start",
      { startThread: { thread, firstRun: run, replay: true } },
      { threadId: ID, runId: OTHER, replay: true },
    ],
    ["threads.fork", { forkThread: { thread, runs: 3 } }, { threadId: ID, title: "Fix the cart", runs: 3 }],
    ["threads.findStart", { findThreadStart: { requestHash: "x", firstRunId: OTHER } }, { threadId: ID, runId: OTHER }],
    ["threads.findStart", { findThreadStart: null }, null],
    ["threads.rename", { renameThread: thread }, { title: "Fix the cart" }],
    ["threads.setStarred", { setThreadStarred: thread }, null],
    ["threads.dismissAttention", {}, null],
    ["projects.setIncludeUntracked", { setProjectIncludeUntracked: project }, { includeUntracked: false }],
    ["conversation.toolResult", { toolResult: {} }, { result: null }],
    ["conversation.toolResult", { toolResult: { result: [1] } }, { result: [1] }],
    [
      "runs.attachment",
      { runAttachment: { id: ID, byteSize: 1, filename: "a", mediaType: "b", url: "data:," } },
      { filename: "a", mediaType: "b", url: "data:," },
    ],
    ["app.bootstrap", { getInstallation: { installationId: "i" } }, { installationId: "i", ...ABOUT }],
  ] as const)("%s", async (name, answers, reply) => {
    const { api } = apiWith(answers);
    // One request serves all rows, which is why its type is cast away. It matters for
    // threads.findStart: the answer there names no thread, so the threadId in the reply comes from
    // this request.
    expect(await api[name]({ threadId: ID } as never)).toStrictEqual(reply);
  });

  test("a conversation and a run's context, whose instants are dates", async () => {
    const view = {
      thread: { ...thread, projectName: "Shop", forkedFromRunId: null, starredAt: null },
      runs: [],
      queueBlock: null,
    };
    const summary = { runId: ID, runPrompt: "", runStartedAt: NOW, ordinal: 0, anchorRunId: null, anchorPrompt: null };
    const { api, worker } = apiWith({
      loadConversation: view,
      threadRunContext: {
        run: { id: OTHER, prompt: "Go", startedAt: NOW, status: "done", model: "m" },
        manifest: null,
        providerUsage: null,
        lineage: [{ ...summary, tokens: 1, relayed: false, text: "" }],
      },
    });
    // Instants arrive as text and leave as Date objects, also inside lists such as lineage, while
    // null stays null.
    expect(await api["conversation.load"]({ threadId: ID })).toMatchObject({
      ok: true,
      snapshot: { thread: { createdAt: new Date(NOW), archivedAt: null }, runs: [], queueBlock: null },
    });
    expect(await api["threads.runContext"]({ threadId: ID })).toMatchObject({
      run: { startedAt: new Date(NOW) },
      lineage: [{ runStartedAt: new Date(NOW) }],
    });

    // The table is read anew for each request, so the same API now gets the bad instant. The error
    // has to name the field by its path, so that a wrong record can be found.
    worker.answers.loadConversation = { ...view, thread: { ...view.thread, updatedAt: "yesterday" } };
    await expect(api["conversation.load"]({ threadId: ID })).rejects.toThrow("thread.updatedAt");
  });

  test("the person's name in a forum, and nowhere in what people wrote", async () => {
    const person = { userId: "local", botSlug: null, name: null, avatarUrl: null, title: null };
    const bot = { ...person, userId: null, botSlug: "scout", name: "Scout" };
    const topic = {
      id: ID,
      projectId: ID,
      title: "Cart",
      topicType: "question",
      state: "open",
      pinned: false,
      author: person,
      lastReplyAuthor: bot,
      replyCount: 1,
      lastPostAt: NOW,
      createdAt: NOW,
    };
    const { api } = apiWith({ listForumTopics: [topic] });
    // The person's author record arrives with a null name and leaves with viewerName. The bot that
    // replied last keeps its own name, Scout.
    expect(await api["forum.list"]({ projectId: ID })).toEqual([{ ...topic, author: { ...person, name: "Ada" } }]);
  });
});

test("what the controller is asked differs from the window's request where it has to", async () => {
  const { api, worker } = apiWith({
    createComment: { comment: null, consultation: null },
    forumAttachment: null,
    listThreadAttachments: { groups: [], totalCount: 0, nextCursor: null },
  });
  const comment = { threadId: ID, submissionId: OTHER, body: "Here" };
  // Just the input counts here, and it is recorded before the answer is read. A failure over the
  // sparse answer is therefore swallowed.
  await api["threads.comment"]({ ...comment, mentionedUserIds: [] }).catch(() => {});
  await api["forum.attachmentMetadata"]({ id: ID });
  await api["runs.threadAttachments"]({ threadId: ID, cursor: "", limit: 20 });
  // The author's name is added from ABOUT and the list of mentioned users is left out. For a forum
  // file the window's operation asks for metadata, so the flag is added to spare the file's data.
  expect(worker.inputs).toStrictEqual([
    { ...comment, authorName: "Ada" },
    { id: ID, metadataOnly: true },
    { threadId: ID, limit: 20 },
  ]);
});

describe("a thread that does not exist", () => {
  // Returns a function, so that the error is thrown when the worker is asked and not while the
  // table is being built.
  const fail = (message: string) => () => {
    throw new WorkerRequestError(message);
  };

  test("is an answer", async () => {
    // Both operations get the same error and turn it into different replies: null for the one, a
    // not-found result for the other. The error is recognised by its exact message, so this text
    // must match the controller's.
    const { api } = apiWith({ getThread: fail("Thread not found."), loadConversation: fail("Thread not found.") });
    expect(await api["threads.get"]({ threadId: ID })).toBeNull();
    expect(await api["conversation.load"]({ threadId: ID })).toEqual({
      ok: false,
      error: { kind: "not-found", message: "This thread does not exist on this device." },
    });
  });

  test("is no answer to other failures, nor where nobody expects it", async () => {
    const { api } = apiWith({ getThread: fail("The disk is full."), threadRecaps: fail("Thread not found.") });
    await expect(api["threads.get"]({ threadId: ID })).rejects.toThrow("The disk is full.");
    // The very same error passes through here, because threads.recaps has no reply set aside for a
    // missing thread.
    await expect(api["threads.recaps"]({ threadId: ID })).rejects.toThrow("Thread not found.");
  });
});

test("an answer of another shape fails, and says where it differs", async () => {
  const { api } = apiWith({ listProjects: [{ ...project, name: 5 }] });
  // The path of the problem is the record's index in the list and then the field, which gives
  // 0.name.
  await expect(api["projects.list"]({})).rejects.toThrow(
    "The local controller sent an unexpected reply to listProjects. 0.name: Invalid input: expected string, received number",
  );
});

test("changes have all the time they need, and reads the time that they may take", async () => {
  const { api, worker } = apiWith();
  // The expected options below are matched by position, so the two lists must keep the same order.
  // Without scripted answers the calls may fail, which does not matter, as the options are
  // recorded when the worker is asked.
  const calls = [
    () => api["threads.recaps"]({ threadId: ID }),
    () => api["dbBrowser.connections"]({ threadId: ID }),
    () => api["projects.syncStatus"]({ projectId: ID }),
    () => api.storageUsage(),
    () => api["todos.remove"]({ id: ID }),
    () => api.grantFolder("/work"),
    () => api["aiCredentials.test"]({ id: ID }),
  ];
  for (const call of calls) await call().catch(() => {});
  const mutation = { mutation: true };
  // An empty object leaves the limit to the worker client. Granting a folder and testing a
  // credential are not listed as mutations, but they get the same options, because they wait on a
  // folder or a network for as long as that takes.
  expect(worker.asked.map(({ options }) => options)).toEqual([
    {},
    { timeoutMs: 150_000 },
    { timeoutMs: 60_000 },
    { timeoutMs: 180_000 },
    mutation,
    mutation,
    mutation,
  ]);
});

/** A controller that keeps settings. */
function settingsWorker(stored: Record<string, unknown> = {}) {
  // The object passed in is changed in place, so a test can read afterwards what was written.
  // Whether a key is present decides found, which keeps a stored false or null apart from a
  // setting that was never written.
  return apiWith({
    getSetting: ({ key }: { key: string }) => (key in stored ? { found: true, value: stored[key] } : { found: false }),
    setSetting({ key, value }: { key: string; value: unknown }) {
      stored[key] = value;
      return null;
    },
  });
}

describe("preferences", () => {
  test("are the defaults while nothing that fits is stored, and nothing is written for that", async () => {
    const { api, worker } = settingsWorker();
    expect(await api["app.preferences.get"]()).toEqual(DEFAULT_PREFERENCES);
    // Reading the defaults must not store them, so a single read is all that may reach the worker.
    expect(worker.operations).toEqual(["getSetting"]);

    // The unknown key old makes the stored value unfit as a whole. The patch then starts from the
    // defaults, and the stored showThinking is not carried over.
    const old = settingsWorker({ "conversation-preferences": { ...DEFAULT_PREFERENCES, showThinking: true, old: 1 } });
    expect(await old.api["app.preferences.patch"]({ showDiffs: false })).toEqual({
      ...DEFAULT_PREFERENCES,
      showDiffs: false,
    });
  });

  test("keep both of two changes made together, and a failed one does not stop the next", async () => {
    const stored = {};
    const { api, worker } = settingsWorker(stored);
    const { getSetting } = worker.answers;
    // Puts the working answer back before it throws, so exactly one read fails: the first one.
    worker.answers.getSetting = () => {
      worker.answers.getSetting = getSetting;
      throw new WorkerRequestError("The local controller is busy. Try again.", "rejected");
    };
    // All three are started before any has finished. If each read the stored value at once, each
    // would write back its own copy and the last would undo the one before. Both later changes can
    // survive only when a patch waits for the previous one, and goes on even if that failed.
    const [failed, ...kept] = await Promise.allSettled([
      api["app.preferences.patch"]({ showDiffs: false }),
      api["app.preferences.patch"]({ showThinking: true }),
      api["app.preferences.patch"]({ defaultModeSetting: "planning" }),
    ]);
    expect([failed.status, ...kept.map(({ status }) => status)]).toEqual(["rejected", "fulfilled", "fulfilled"]);
    expect(stored).toEqual({
      "conversation-preferences": { ...DEFAULT_PREFERENCES, showThinking: true, defaultModeSetting: "planning" },
    });
  });

  test("for notifications are on until they are switched off", async () => {
    const stored = { "notification-preferences": { osNotifications: false } };
    const { api } = settingsWorker(stored);
    expect(await api.patchNotificationPreferences({ sticky: false })).toEqual({ enabled: false, sticky: false });
    // The stored names differ from the window's: osNotifications is shown as enabled, and
    // stickyPush as sticky. A patch of one must leave the other as it was stored.
    expect(stored["notification-preferences"]).toEqual({ osNotifications: false, stickyPush: false });
    expect(await settingsWorker().api.notificationPreferences()).toEqual({ enabled: true, sticky: true });
  });

  test("for GitHub show without its command-line tool, and keep choices that are not shown", async () => {
    // Three kinds of stored entry: a valid choice that the registry does not show, a known choice
    // whose value is no boolean, and an unknown key. The first is kept, the second counts as unset
    // and shows its default true, and the third is dropped at the next write.
    const stored = { "github.capabilities": { securityAlertFix: true, autoFixFailingCi: "no", extra: true } };
    const { api } = settingsWorker(stored);
    const settings = await api["github.settings.patch"]({ addressReviewComments: false });
    expect(settings).toMatchObject({
      cli: { state: "missing", login: null, message: "Could not check GitHub CLI." },
      capabilities: { autoFixFailingCi: true, addressReviewComments: false },
      registry: [{ id: "autoFixFailingCi" }, { id: "addressReviewComments" }],
    });
    expect(settings.registry[1]!.description).toMatch(
      /thread\. Comments from people without write access are left for you\.$/,
    );
    expect(stored["github.capabilities"]).toEqual({ securityAlertFix: true, addressReviewComments: false });
  });
});

describe("a live stream", () => {
  const port = {} as Port;

  test("goes to the controller with its port", async () => {
    const { api, worker } = apiWith({ streamsAvailable: { available: true } });
    await api.openStream(ID, { kind: "directory" }, port);
    // The port travels beside the message and not inside it, because a port has to be handed over
    // as a transferable.
    expect(worker.sent).toEqual([
      { message: { stream: { streamId: ID, spec: { kind: "directory" } } }, ports: [port] },
    ]);
  });

  test("is refused while the controller runs no agents", async () => {
    const { api, worker } = apiWith({ streamsAvailable: { available: false } });
    await expect(api.openStream(ID, { kind: "directory" }, port)).rejects.toThrow(
      new UnavailableOperation("Live streams are not available in this build of Tarnwick yet."),
    );
    // The check comes before anything is sent, so a refused stream has not given its port away.
    expect(worker.sent).toEqual([]);
  });
});

test("a forum file arrives as its bytes", async () => {
  // The bytes come as base64 text, in which four characters carry three bytes.
  const { api } = apiWith({ forumAttachment: { filename: "a.png", mediaType: "image/png", data: "AQID" } });
  const file = await api.forumAttachmentFile(ID);
  expect([...file!.bytes]).toEqual([1, 2, 3]);
});

// The third row guards the boundary between folder names: /home/adam/shop starts with /home/ada,
// and a plain prefix test would show it as ~m/shop. With / as home, paths stay as they are,
// although all of them lie below it.
test.each([
  ["/home/ada", "/home/ada", "~"],
  ["/home/ada/shop", "/home/ada", "~/shop"],
  ["/home/adam/shop", "/home/ada", "/home/adam/shop"],
  ["/root", "/", "/root"],
  ["/root", "", "/root"],
])("%s in the home folder %s shows as %s", (path, home, shown) => {
  expect(displayPath(path, home)).toBe(shown);
});
