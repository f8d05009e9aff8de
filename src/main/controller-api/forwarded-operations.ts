/*
 * Maps operations that windows request onto operations of the controller, and reshapes requests
 * and answers where the two sides differ. A table entry is either a plain controller operation
 * name, meaning that both pass as they are, or a record with optional conversions. `conversionOf`
 * brings the two forms into one, so that a caller deals with a single shape. Reply conversions get
 * the answer as `unknown` and put it through a schema, so an answer of the wrong form throws
 * instead of reaching a window. What they need beside request and answer is handed in as
 * surroundings, and nothing is kept between calls.
 */
import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { CheckedRequest, OperationName, OperationReply } from "#ipc/operations.ts";
import { operations } from "#ipc/operations.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { About } from "./about.ts";
import { toProductConversation, toRunContext } from "./instants.ts";
import { toProject, type WorkerProject, workerProject } from "./project-records.ts";
import { submissionStatus, summarize, workerRun, workerThread } from "./thread-records.ts";
import { withViewerNames } from "./viewer-names.ts";

/** What a conversion may use beside the request and the answer. */
type Surroundings = {
  /**
   * Spread whole into the bootstrap reply, so its fields become part of what windows see there.
   * Its `viewerName` also signs new comments and goes into the forum replies.
   */
  about: About;
  /** Every project by its id, removed ones included. */
  projects(): Promise<ReadonlyMap<string, WorkerProject>>;
};

/** How the controller answers an operation that a window knows in another shape. */
export type Conversion<Name extends OperationName = OperationName> = {
  /**
   * The one required part. A plain string in the table stands for a record that holds just this.
   */
  operation: ControllerOperation;
  /** What the controller is asked; without it, the window's request. */
  input?(request: CheckedRequest<Name>, surroundings: Surroundings): object;
  /** The window's reply, out of an answer that is yet to be checked; without it, the answer itself. */
  reply?(
    answer: unknown,
    request: CheckedRequest<Name>,
    surroundings: Surroundings,
  ): OperationReply<Name> | Promise<OperationReply<Name>>;
  /** The reply for a thread that does not exist; without it, that is a failure. */
  threadNotFound?: OperationReply<Name>;
};

/**
 * Shared by renaming and by setting the default, which both answer with the project's record.
 * Parsing fills in defaults and drops unknown keys before `toProject` picks the fields for
 * windows.
 */
const projectReply = (answer: unknown) => toProject(workerProject.parse(answer));

/** What the controller answers of the windows' operations: by its operation of the name given, most often as it is. */
const forwardedOperations = {
  "runQueue.status": "runQueueStatus",

  "usage.overview": "spendOverview",
  "usage.budgets.set": "setSpendBudgets",

  "dbBrowser.connections": "dbConnections",
  "dbBrowser.databases": "dbDatabases",
  "dbBrowser.catalog": "dbCatalog",
  "dbBrowser.describe": "dbDescribe",
  "dbBrowser.rows": "dbRows",
  "dbBrowser.count": "dbCount",
  "dbBrowser.query": "dbQuery",
  "dbBrowser.mutate": "dbMutate",

  "app.bootstrap": {
    operation: "getInstallation",
    // The schema lets just `installationId` through, 1 to 200 characters long. `about` is spread
    // last, so it would win over a field of the same name.
    reply: (answer, _request, { about }) => ({
      ...z.object({ installationId: z.string().min(1).max(200) }).parse(answer),
      ...about,
    }),
  },

  "projects.branches": "projectBranches",
  "projects.syncStatus": "projectSyncStatus",
  "projects.pull": "projectPull",
  "projects.list": {
    operation: "listProjects",
    // The filter has to run before `toProject`, whose result no longer carries `removedAt`. A
    // record without that field is parsed to null and stays in the list; one with a time in it is
    // left out.
    reply: (answer) =>
      z
        .array(workerProject)
        .parse(answer)
        .filter(({ removedAt }) => !removedAt)
        .map(toProject),
  },
  "projects.appsYaml": "projectAppsYaml",
  "projects.useAppsYaml": "useProjectAppsYaml",
  "projects.commands": "projectCommands",
  "projects.rename": { operation: "renameProject", reply: projectReply },
  "projects.setDefault": { operation: "setDefaultProject", reply: projectReply },
  "projects.setIncludeUntracked": {
    operation: "setProjectIncludeUntracked",
    // A record whose grant lacks the flag reports true, the default of the schema.
    reply: (answer) => ({ includeUntracked: workerProject.parse(answer).grant.includeUntracked }),
  },
  "projects.remove": "removeProject",

  "threads.starterReady": "starterReady",
  "threads.createStarter": "createStarter",
  "threads.starterChoices": "starterChoices",
  "threads.getSettings": "threadSettings",
  "threads.updateSettings": "updateThreadSettings",
  "threads.list": {
    operation: "listThreads",
    // The projects are fetched once and shared by all the threads of the list. Their map includes
    // removed projects, which `projects.list` hides, so a thread can still be matched with a
    // project that was removed.
    async reply(answer, _request, surroundings) {
      const threads = z.array(workerThread).parse(answer);
      const projects = await surroundings.projects();
      return threads.map((thread) => summarize(thread, projects));
    },
  },
  "threads.findPassages": "findThreadPassages",
  "threads.get": {
    operation: "getThread",
    // Arguments are evaluated from left to right, so a malformed thread throws before the projects
    // are asked for.
    reply: async (answer, _request, { projects }) => summarize(workerThread.parse(answer), await projects()),
    threadNotFound: null,
  },
  "threads.start": {
    operation: "startThread",
    // Only the two ids and the replay flag go out, yet the whole thread and the whole run must
    // pass their schemas, so a fault in any field that these check fails the call.
    reply(answer) {
      const started = z.object({ thread: workerThread, firstRun: workerRun, replay: z.boolean() }).parse(answer);
      return { threadId: started.thread.id, runId: started.firstRun.id, replay: started.replay };
    },
  },
  "threads.findStart": {
    operation: "findThreadStart",
    // The controller answers null when it knows of no start, and `start &&` hands that null on.
    // Otherwise the reply takes `threadId` from the request, because the parsed answer holds
    // nothing but the id of the first run.
    reply(answer, { threadId }) {
      const start = z.object({ firstRunId: uuidSchema }).nullable().parse(answer);
      return start && { threadId, runId: start.firstRunId };
    },
  },
  "threads.recaps": "threadRecaps",
  "threads.runContext": { operation: "threadRunContext", reply: toRunContext },
  "threads.rename": {
    operation: "renameThread",
    // Narrows the answer to the title; other keys are dropped by the schema.
    reply: (answer) => z.object({ title: z.string() }).parse(answer),
  },
  "threads.fork": {
    operation: "forkThread",
    // Here `runs` is a number, not a list of runs. The thread is checked in full, although only
    // its id and title are passed on.
    reply(answer) {
      const { thread, runs } = z.object({ thread: workerThread, runs: z.number() }).parse(answer);
      return { threadId: thread.id, title: thread.title, runs };
    },
  },
  "threads.dismissAttention": "dismissThreadAttention",
  "threads.setStarred": "setThreadStarred",
  "threads.setPinned": "setThreadPinned",
  "threads.setArchived": "setThreadArchived",

  "savedPrompts.list": "listSavedPrompts",
  "savedPrompts.create": "createSavedPrompt",
  "savedPrompts.update": "updateSavedPrompt",
  "savedPrompts.remove": "removeSavedPrompt",

  "skills.list": "listSkills",
  "skills.setEnabled": "setSkillEnabled",
  "skills.remove": "removeSkill",
  "skills.read": "readSkill",

  "runs.workerControl": "sendWorkerControl",
  "runs.workerControls": "listWorkerControls",
  "runs.submit": {
    operation: "submitRun",
    // The run's own status is translated by `submissionStatus`, so a change to the statuses of a
    // run has to be followed there too.
    reply(answer) {
      const { run } = z.object({ run: workerRun }).parse(answer);
      return { runId: run.id, status: submissionStatus(run.status) };
    },
  },
  "runs.cancel": "cancelRun",
  "runs.repeat": "repeatRun",
  "runs.contextualAsk": "contextualAsk",
  "runs.acceptSteeringNow": "acceptSteeringNow",
  "runs.backgroundWaiting": "backgroundWaiting",
  "runs.holdQueuedPrompt": "holdQueuedPrompt",
  "runs.renewQueuedPromptHold": "renewQueuedPromptHold",
  "runs.releaseQueuedPrompt": "releaseQueuedPrompt",
  "runs.updateQueuedPrompt": "updateQueuedPrompt",
  "runs.deleteQueuedPrompt": "deleteQueuedPrompt",
  "runs.moveQueuedPrompt": "moveQueuedPrompt",
  "runs.answer": "answerRun",
  "runs.attachment": {
    operation: "runAttachment",
    // `strip()` makes the window's schema drop keys that it does not know. Without it, a strict
    // schema would refuse an answer that carries one key more.
    reply: (answer) => operations["runs.attachment"].reply.strip().parse(answer),
  },
  "runs.setMode": "setThreadMode",
  "runs.previewBrowserAck": "previewBrowserAck",
  "runs.previewBrowserResult": "previewBrowserResult",

  "conversation.load": {
    operation: "loadConversation",
    // Success and a missing thread share one envelope: `ok` tells a window whether to read
    // `snapshot` or `error`. An answer that does not fit the snapshot still throws, as it is
    // neither of the two.
    reply: (answer) => ({ ok: true, snapshot: toProductConversation(answer) }),
    threadNotFound: {
      ok: false,
      error: { kind: "not-found", message: "This thread does not exist on this device." },
    },
  },
  "conversation.transcripts": "runTranscripts",
  "conversation.toolResult": {
    operation: "toolResult",
    // An absent result becomes null, so the reply has its `result` key in either case. Because of
    // `??`, other falsy results survive: `{}` gives `{ result: null }`, while `{ result: 0 }`
    // stays `{ result: 0 }`.
    reply: (answer) => ({ result: z.object({ result: z.unknown().optional() }).parse(answer).result ?? null }),
  },

  "provider.usage": "providerUsage",
  "provider.status": "providerStatus",
  "provider.allowApiKey": "allowApiKey",
  "provider.start": "startProvider",
  "runtime.status": "runtimeStatus",
  "runtime.prepareImage": "prepareRuntimeImage",

  "classifier.status": "classifierStatus",
  "classifier.select": "selectClassifier",

  "workspace.directoryStatus": "workspaceDirectoryStatus",
  "workspace.directoryDiff": "workspaceDirectoryDiff",
  "workspace.previewFile": "workspacePreviewFile",
  "workspace.writeFile": "workspaceWriteFile",
  "workspace.entryOperation": "workspaceEntryOperation",
  "workspace.uploadFile": "workspaceUploadFile",
  "workspace.searchText": "workspaceSearchText",
  "workspace.listDir": "workspaceListDir",
  "workspace.readFile": "workspaceReadFile",
  "workspace.search": "workspaceSearch",
  "workspace.changes": "workspaceChanges",
  "workspace.diffFile": "workspaceDiffFile",
  "workspace.applyPlan": "workspaceApplyPlan",

  "terminal.open": "terminalOpen",
  "terminal.isAtWork": "terminalIsAtWork",
  "terminal.input": "terminalInput",
  "terminal.resize": "terminalResize",
  "terminal.close": "terminalClose",
  "terminal.ack": "terminalAck",

  "environment.logs": "environmentLogs",
  "environment.status": "environmentStatus",
  "environment.start": "environmentStart",
  "environment.stop": "environmentStop",
  "environment.restart": "environmentRestart",
  "environment.activate": "environmentActivate",
  "environment.summary": "environmentSummary",

  "review.nextStep": "reviewNextStep",
  "review.run": "reviewRun",
  "review.fix": "reviewFix",
  "review.setModel": "reviewSetModel",

  "delivery.commits": "deliveryCommits",
  "delivery.commitFiles": "deliveryCommitFiles",
  "delivery.commitDiff": "deliveryCommitDiff",
  "delivery.commitFileContent": "deliveryCommitFileContent",
  "delivery.state": "deliveryState",
  "delivery.commit": "deliveryCommit",
  "delivery.merge": "deliveryMerge",
  "delivery.push": "deliveryPush",
  "delivery.pullRequest": "deliveryPullRequest",
  "delivery.syncPullRequests": "deliverySyncPullRequests",
  "delivery.pullRequestStatus": "deliveryPullRequestStatus",
  "delivery.closePullRequest": "deliveryClosePullRequest",
  "delivery.apply": "deliveryApply",

  "notifications.list": "listNotifications",
  "notifications.unreadCount": "notificationsUnreadCount",
  "notifications.markRead": "markNotificationsRead",
  "notifications.setViewing": "setNotificationViewing",

  "threads.comments": "listComments",
  "threads.mentionables": "listMentionables",
  "threads.comment": {
    operation: "createComment",
    // The mentioned ids are taken out and not sent. `authorName` comes after the spread, so the
    // name from `about` holds even if the request had a field of that name.
    input: ({ mentionedUserIds: _nobody, ...comment }, { about }) => ({ ...comment, authorName: about.viewerName }),
  },

  "wiki.open": "openWiki",
  "wiki.read": "readWiki",
  "wiki.save": "saveWiki",
  "wiki.history": "wikiHistory",
  "wiki.restore": "restoreWiki",
  "wiki.rename": "renameWiki",
  "wiki.uploadAsset": "uploadWikiAsset",
  "wiki.remove": "removeWiki",

  "mcp.list": "mcpOverview",
  "mcp.disconnect": "disconnectMcp",
  "mcp.test": "testMcp",
  "mcp.cancelAuthorize": "cancelMcpOAuth",
  "mcp.removeCustom": "removeCustomMcp",
  "projects.mcp.get": "projectMcpServers",
  "projects.mcp.decide": "decideProjectMcp",

  "aiCredentials.list": "listApiCredentials",
  "aiCredentials.delete": "deleteApiCredential",
  "aiCredentials.test": "testApiCredential",

  "runs.sandboxSecretContext": "sandboxSecretContext",
  "sandboxSecrets.remove": "removeSandboxSecret",

  "projects.onePassword.get": "onePasswordSettings",
  "projects.onePassword.vaults": "onePasswordVaults",

  "wireframes.share": "shareWireframe",
  "wireframes.annotations": "wireframeAnnotations",

  "forum.list": {
    operation: "listForumTopics",
    // The names are put in before the parse, so the window's schema checks the reply in its final
    // form. Parsing first would leave whatever `withViewerNames` changes unchecked.
    reply: (answer, _request, { about }) =>
      operations["forum.list"].reply.parse(withViewerNames(answer, about.viewerName)),
  },
  "forum.get": {
    operation: "getForumTopic",
    // Keeps the same order as the list: names first, then the check.
    reply: (answer, _request, { about }) =>
      operations["forum.get"].reply.parse(withViewerNames(answer, about.viewerName)),
  },
  "forum.mentionables": "forumMentionables",
  "forum.createTopic": "createForumTopic",
  "forum.reply": "replyForumTopic",
  "forum.editPost": "editForumPost",
  "forum.postHistory": "forumPostHistory",
  "forum.toggleReaction": "toggleForumReaction",
  "forum.setState": "setForumTopicState",
  "forum.setPinned": "setForumTopicPinned",
  "forum.uploadAttachment": "uploadForumAttachment",
  "forum.attachmentMetadata": {
    operation: "forumAttachment",
    // The same controller operation also delivers the file itself: main calls it with
    // `metadataOnly: false` in `forumAttachmentFile`. The flag is set here, so a window's request
    // cannot choose the other form.
    input: ({ id }) => ({ id, metadataOnly: true }),
  },

  "templates.list": "listTemplates",

  "artifacts.list": "listArtifacts",
  "workspace.artifactPreview": "artifactPreview",
  "runs.threadAttachments": {
    operation: "listThreadAttachments",
    // Leaves the key out altogether when there is no cursor, rather than sending null or
    // undefined. A request with `cursor: null` goes out as the remaining fields alone, and one
    // with a cursor goes out complete.
    input: ({ cursor, ...page }) => (cursor ? { ...page, cursor } : page),
  },
  "runs.producedAttachments": "listProducedAttachments",

  "goals.get": "goalsGet",
  "goals.command": "goalsCommand",
  "goals.approveCriteria": "goalsApproveCriteria",
  "goals.acceptCriterion": "goalsAcceptCriterion",
  "goals.dismiss": "goalsDismiss",
  "goals.update": "goalsUpdate",

  "tarn.context": "tarnContext",
  "tarn.enable": "enableTarn",
  "tarn.send": "sendToTarn",
  "tarn.overview": "tarnOverview",
  "tarn.team": "tarnTeam",
  "tarn.autonomy.get": "tarnAutonomyGet",
  "tarn.autonomy.set": "tarnAutonomySet",
  "tarn.autonomy.command": "tarnAutonomyCommand",
  "tarn.worker.read": "readTarnWorker",
  "tarn.worker.review": "reviewTarnWorker",

  "wakeups.list": "wakeupsList",
  "wakeups.cancel": "wakeupsCancel",

  "todos.list": "listTodos",
  "todos.add": "addTodo",
  "todos.setDone": "setTodoDone",
  "todos.remove": "removeTodo",
  "todos.attachment": "todoAttachment",
} satisfies { [Name in OperationName]?: ControllerOperation | Conversion<Name> };

/**
 * Holds just the names in the table. That works because the table uses `satisfies`; a type
 * annotation in its place would make this the union of every operation name.
 */
export type ForwardedOperation = keyof typeof forwardedOperations;
/**
 * `Object.keys` is typed as plain strings. The cast holds because the table is a literal whose
 * keys are exactly this type, so nothing may add keys to it at run time.
 */
export const forwardedNames = Object.keys(forwardedOperations) as ForwardedOperation[];

/**
 * Gives the record form of an entry: `projects.pull` becomes `{ operation: "projectPull" }`, built
 * anew on each call, while `projects.rename` returns the table's own record. That record is shared
 * between calls, so a caller must not change it.
 */
export function conversionOf(name: ForwardedOperation): Conversion {
  // The cast gives up the tie between a name and the types of its request and reply. From here on
  // the compiler no longer notices when a conversion is given the request of another operation, so
  // callers must keep name, request and answer together.
  const entry = forwardedOperations[name] as ControllerOperation | Conversion;
  return typeof entry === "string" ? { operation: entry } : entry;
}
