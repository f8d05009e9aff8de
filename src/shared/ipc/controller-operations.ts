// Everything that main can ask of the controller, in the order of its operation table.

/** A mutation that fails tells whether it surely changed nothing or may have; a plain operation tells neither. */
type Kind = "mutation" | "plain";

/** Answered by the controller's stores and services. */
const facadeOperations = {
  // Projects and folders
  reconnectProject: "mutation",
  grantFolder: "plain",
  projectBranches: "plain",
  listProjects: "plain",
  getProject: "plain",
  inspectProject: "plain",
  inspectFolder: "plain",
  assertProjectGrant: "plain",
  projectDetails: "plain",
  projectAppsYaml: "plain",
  useProjectAppsYaml: "mutation",
  projectCommands: "plain",
  renameProject: "mutation",
  setDefaultProject: "mutation",
  setProjectIncludeUntracked: "mutation",
  removeProject: "mutation",
  listTemplates: "plain",
  createProjectFromTemplate: "mutation",

  // App, settings, storage and spend
  maintenanceShutdown: "plain",
  getInstallation: "plain",
  getSetting: "plain",
  setSetting: "mutation",
  storageUsage: "plain",
  spendOverview: "plain",
  setSpendBudgets: "mutation",

  // Threads
  startThread: "mutation",
  starterChoices: "plain",
  findThreadStart: "plain",
  getThread: "plain",
  listThreads: "plain",
  findThreadPassages: "plain",
  loadConversation: "plain",
  threadRunContext: "plain",
  threadSettings: "plain",
  updateThreadSettings: "mutation",
  setThreadMode: "mutation",
  renameThread: "mutation",
  forkThread: "mutation",
  dismissThreadAttention: "mutation",
  setThreadStarred: "mutation",
  setThreadPinned: "mutation",
  setThreadArchived: "mutation",

  // Runs and attachments
  submitRun: "mutation",
  runAttachment: "plain",
  getRun: "plain",
  listThreadAttachments: "plain",
  listProducedAttachments: "plain",

  // Workspace copies and their files
  prepareWorkspace: "plain",
  getWorkspace: "plain",
  workspaceWriteFile: "mutation",
  workspaceEntryOperation: "mutation",
  workspaceUploadFile: "mutation",
  workspaceSearchText: "plain",
  workspacePreviewFile: "plain",
  workspaceListDir: "plain",
  workspaceReadFile: "plain",
  workspaceSearch: "plain",
  workspaceChanges: "plain",
  workspaceDiffFile: "plain",
  workspaceApplyPlan: "plain",

  // Saved prompts, todos and skills
  listSavedPrompts: "plain",
  createSavedPrompt: "mutation",
  updateSavedPrompt: "mutation",
  removeSavedPrompt: "mutation",
  listTodos: "plain",
  addTodo: "mutation",
  setTodoDone: "mutation",
  removeTodo: "mutation",
  todoAttachment: "plain",
  listSkills: "plain",
  importSkill: "mutation",
  setSkillEnabled: "mutation",
  removeSkill: "mutation",
  readSkill: "plain",

  // The own agent
  tarnContext: "plain",
  enableTarn: "mutation",
  sendToTarn: "mutation",
  tarnOverview: "plain",
  tarnTeam: "plain",
  tarnAutonomyGet: "plain",
  tarnAutonomySet: "mutation",
  tarnAutonomyCommand: "mutation",
  readTarnWorker: "mutation",
  reviewTarnWorker: "mutation",

  // Forum
  listForumTopics: "plain",
  getForumTopic: "plain",
  forumMentionables: "plain",
  createForumTopic: "mutation",
  replyForumTopic: "mutation",
  editForumPost: "mutation",
  forumPostHistory: "plain",
  toggleForumReaction: "mutation",
  setForumTopicState: "mutation",
  setForumTopicPinned: "mutation",
  uploadForumAttachment: "mutation",
  forumAttachment: "plain",

  // Notifications
  listNotifications: "plain",
  notificationsUnreadCount: "plain",
  markNotificationsRead: "mutation",
  setNotificationViewing: "mutation",

  // Comments and wireframes
  listComments: "plain",
  createComment: "mutation",
  listMentionables: "plain",
  shareWireframe: "mutation",
  wireframeAnnotations: "plain",

  // Wiki
  openWiki: "plain",
  readWiki: "plain",
  saveWiki: "mutation",
  wikiHistory: "plain",
  restoreWiki: "mutation",
  renameWiki: "mutation",
  removeWiki: "mutation",
  uploadWikiAsset: "mutation",

  // MCP
  mcpOverview: "plain",
  connectMcp: "mutation",
  createCustomMcp: "mutation",
  disconnectMcp: "mutation",
  testMcp: "mutation",
  removeCustomMcp: "mutation",
  projectMcpServers: "mutation",
  decideProjectMcp: "mutation",
  testProjectMcp: "mutation",
  mcpTools: "plain",
  getMcpCredentialCiphertext: "plain",
  startMcpOAuth: "mutation",
  awaitMcpOAuth: "mutation",
  cancelMcpOAuth: "mutation",

  // Credentials and secrets
  listApiCredentials: "plain",
  createApiCredential: "mutation",
  deleteApiCredential: "mutation",
  testApiCredential: "plain",
  getApiCredentialCiphertext: "plain",
  saveSandboxSecret: "mutation",
  removeSandboxSecret: "mutation",
  getSandboxSecretCiphertexts: "plain",
  onePasswordSettings: "plain",
  updateOnePasswordSettings: "mutation",
  onePasswordVaults: "plain",
  getOnePasswordTokenCiphertext: "plain",
  getInstallationSecretCiphertext: "plain",

  // Artifacts
  listArtifacts: "plain",
  serveArtifact: "plain",
  serveArtifactWrite: "mutation",
  artifactPreview: "mutation",
} satisfies Record<string, Kind>;

/** Answered by the run side, which may be missing in a controller that could not start it. */
const runSideOperations = {
  // Database browser
  dbConnections: "plain",
  dbDatabases: "plain",
  dbCatalog: "plain",
  dbDescribe: "plain",
  dbRows: "plain",
  dbCount: "plain",
  dbQuery: "mutation",
  dbMutate: "mutation",

  // New threads, and folders against their remotes
  starterReady: "plain",
  createStarter: "mutation",
  projectSyncStatus: "plain",
  projectPull: "mutation",

  // Runs, answers and steering
  cancelRun: "mutation",
  repeatRun: "mutation",
  answerRun: "mutation",
  saveRunSandboxSecret: "mutation",
  sandboxSecretContext: "plain",
  previewBrowserAck: "plain",
  previewBrowserResult: "plain",
  runTranscripts: "plain",
  toolResult: "plain",
  activeRuns: "plain",
  runQueueStatus: "plain",
  contextualAsk: "mutation",
  sendWorkerControl: "mutation",
  listWorkerControls: "plain",
  acceptSteeringNow: "mutation",
  backgroundWaiting: "mutation",
  holdQueuedPrompt: "mutation",
  renewQueuedPromptHold: "mutation",
  releaseQueuedPrompt: "mutation",
  updateQueuedPrompt: "mutation",
  deleteQueuedPrompt: "mutation",
  moveQueuedPrompt: "mutation",

  // Providers, runtime, classifier and streams
  providerUsage: "plain",
  providerStatus: "plain",
  githubCliStatus: "plain",
  startProvider: "mutation",
  allowApiKey: "mutation",
  resolveModel: "plain",
  runtimeStatus: "plain",
  prepareRuntimeImage: "mutation",
  setCloseMode: "mutation",
  streamsAvailable: "plain",
  classifierStatus: "plain",
  generateShellCommand: "mutation",
  selectClassifier: "mutation",
  threadRecaps: "plain",
  voiceSample: "mutation",

  // Terminal
  terminalOpen: "mutation",
  terminalIsAtWork: "plain",
  terminalInput: "plain",
  terminalResize: "plain",
  terminalClose: "plain",
  terminalAck: "plain",

  // Environment
  environmentLogs: "plain",
  environmentStatus: "plain",
  environmentStart: "mutation",
  environmentStop: "mutation",
  environmentRestart: "mutation",
  environmentActivate: "mutation",
  environmentSummary: "plain",

  // Code review
  reviewNextStep: "plain",
  reviewRun: "mutation",
  reviewFix: "mutation",
  reviewSetModel: "mutation",

  // Goals and wake-ups
  goalsGet: "plain",
  goalsCommand: "mutation",
  goalsApproveCriteria: "mutation",
  goalsAcceptCriterion: "mutation",
  goalsDismiss: "mutation",
  goalsUpdate: "mutation",
  wakeupsList: "plain",
  wakeupsCancel: "mutation",

  // Delivery and directory threads
  deliveryCommits: "plain",
  deliveryCommitFiles: "plain",
  deliveryCommitDiff: "plain",
  deliveryCommitFileContent: "plain",
  deliveryState: "plain",
  workspaceDirectoryStatus: "plain",
  workspaceDirectoryDiff: "plain",
  deliveryCommit: "mutation",
  deliveryMerge: "mutation",
  deliveryPush: "mutation",
  deliveryPullRequest: "mutation",
  deliverySyncPullRequests: "plain",
  deliveryPullRequestStatus: "plain",
  deliveryClosePullRequest: "mutation",
  deliveryApply: "mutation",
} satisfies Record<string, Kind>;

/**
 * `satisfies` checks that the values are Kinds but leaves the object its own keys, so this is the
 * union of the exact names, from "reconnectProject" to "artifactPreview". Annotating the object as
 * Record<string, Kind> instead would widen the union to plain string, and a misspelt operation
 * would then compile. Adding or removing an entry changes this type by itself, so there is no
 * second list to keep in step.
 */
export type FacadeOperation = keyof typeof facadeOperations;
/**
 * Derived in the same way, but kept as a type of its own, because these names can go unanswered
 * when the run side did not start. Moving an entry from one object to the other therefore changes
 * more than its heading: the name leaves one union and joins the other, and code typed by either
 * of them is checked anew.
 */
export type ExecutionOperation = keyof typeof runSideOperations;
/**
 * A union does not show where a name came from, and a name entered in both objects would melt into
 * one member without a type error. The two objects therefore have to stay disjoint by care: the
 * compiler does not enforce it.
 */
export type ControllerOperation = FacadeOperation | ExecutionOperation;

/**
 * The annotation makes the compiler demand a Kind for each name of the union and lets the lookup
 * below take any ControllerOperation. In a spread the later object wins, so a name present in both
 * would silently get the run side's kind while keeping its earlier place among the facade's names.
 * A facade "mutation" repeated as "plain" on the run side would thus drop out of the set of
 * mutations.
 */
const table: Record<ControllerOperation, Kind> = { ...facadeOperations, ...runSideOperations };

/**
 * Object.keys is typed as string[], hence the cast; it holds because the table is built just above
 * from the two literals and gets no other keys. Names that are not integers are listed in the
 * order of insertion, so the facade's come first, from "reconnectProject", and the run side's
 * follow, down to "deliveryApply". Reordering entries in the objects reorders this list. The array
 * is shared by its importers, so sort a copy, not the array itself.
 */
export const operationNames = Object.keys(table) as ControllerOperation[];

/**
 * Computed once when the module loads: "reconnectProject" is in the set, "grantFolder" is not. The
 * kind cannot be told from the name: "readTarnWorker", "projectMcpServers" and "artifactPreview"
 * count as mutations, while "terminalInput" and "maintenanceShutdown" are plain. Look an operation
 * up here and do not guess, since the kind decides whether a failure says if something may have
 * changed. A new entry needs the same thought, as either kind compiles. ReadonlySet binds the type
 * checker only; at run time this is an ordinary Set.
 */
export const mutations: ReadonlySet<ControllerOperation> = new Set(
  operationNames.filter((name) => table[name] === "mutation"),
);
