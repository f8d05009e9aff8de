/*
 * Builds the stores and services that work over one open database and returns them as a single
 * object. Construction runs from the basic stores to those that take others as arguments, so the
 * order of the statements matters. Where a value depends on a thread, a project or the current
 * settings, a function is handed over instead, and the lookup happens when it is called. Instances
 * that several services need are built once and shared, so that what one of them does is seen by
 * the others.
 */
import { join } from "node:path";
import { settledCredential } from "#lib/ai-models/endpoints.ts";
import type { Log } from "#lib/log.ts";
import { ArtifactPreviews } from "../artifacts/artifact-previews.ts";
import { WebArtifacts } from "../artifacts/web-artifacts.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import { ThreadHolds } from "../base/thread-holds.ts";
import { LocalMcp } from "../mcp/device/local-mcp.ts";
import { ProjectMcp } from "../mcp/project/project-mcp.ts";
import { RunServers } from "../mcp/run-servers.ts";
import { ServerTools } from "../mcp/server-tools.ts";
import { LocalMcpOAuth } from "../mcp/sign-in.ts";
import { PriceCatalog } from "../pricing/catalog.ts";
import { RunPricing } from "../pricing/run-costs.ts";
import { DeviceSpend } from "../pricing/spend.ts";
import { DeviceUsage, Usage } from "../pricing/usage.ts";
import { ApiCredentialStore } from "../secrets/api-credential-store.ts";
import { ApiCredentials } from "../secrets/api-credentials.ts";
import { InstallationSecrets } from "../secrets/installation-secrets.ts";
import { LocalOnePassword } from "../secrets/one-password.ts";
import { OnePasswordSettingsStore } from "../secrets/one-password-store.ts";
import { SandboxSecretStore } from "../secrets/sandbox-secret-store.ts";
import { SandboxSecrets } from "../secrets/sandbox-secrets.ts";
import { insertAttachmentRows, RunAttachments } from "../storage/attachments.ts";
import { ConsultationReplies } from "../storage/comments/consultation-replies.ts";
import { ThreadComments } from "../storage/comments/thread-comments.ts";
import { WireframeShares } from "../storage/comments/wireframe-shares.ts";
import type { Database } from "../storage/database.ts";
import { Delivery } from "../storage/delivery/delivery.ts";
import { ProjectEnvironmentConfigs } from "../storage/environment-configs.ts";
import { ForumAttachments } from "../storage/forum/attachments.ts";
import { LocalForum } from "../storage/forum/forum.ts";
import { LocalForumMentions } from "../storage/forum/mentions.ts";
import { LocalGoals } from "../storage/goals/goals.ts";
import { McpStore } from "../storage/mcp.ts";
import { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { ProducedAttachments } from "../storage/media/produced-attachments.ts";
import { RunMedia } from "../storage/media/run-media.ts";
import { Notifications } from "../storage/notifications.ts";
import { Projects } from "../storage/projects.ts";
import { RunArtifacts } from "../storage/run-artifacts.ts";
import { Runs } from "../storage/runs/runs.ts";
import { SavedPrompts } from "../storage/saved-prompts.ts";
import { Settings } from "../storage/settings.ts";
import { Skills } from "../storage/skills.ts";
import { openTarnStores } from "../storage/tarn/open-tarn-stores.ts";
import { LocalThreadWakeups } from "../storage/thread-wakeups.ts";
import { Threads } from "../storage/threads/threads.ts";
import { LocalTodos } from "../storage/todos.ts";
import { Workspaces } from "../storage/workspaces.ts";
import { LocalWiki } from "../wiki/local-wiki.ts";
import { PrebuiltSources } from "../workspace/copies/prebuilt-sources.ts";
import { ArtifactPages } from "../workspace/files/artifact-pages.ts";
import { WorkspaceFileService } from "../workspace/files/files.ts";
import { placeFolder, recordedPlace } from "../workspace/folders/places.ts";
import { placeSources as placeSourcesOf } from "./place-sources.ts";

/** Everything that keeps state over the one database, in the order in which the stores need each other. */
export function openStores(database: Database, log: Log, keychain: Partial<KeychainFunctions>) {
  const settings = new Settings(database);
  const projects = new Projects(database);
  // Takes the function that writes attachment rows, not the `RunAttachments` object, which is
  // built only in the result below.
  const runs = new Runs(database, insertAttachmentRows);
  const holds = new ThreadHolds(log);
  // Threads draw on the four stores above, which is why those come first. The same `runs` and
  // `projects` instances go on to the services below.
  const threads = new Threads({ database, holds, settings, projects, runs });
  const workspaces = new Workspaces(database);
  /** What is on record about where threads work. */
  const placeSources = placeSourcesOf({ threads, projects, workspaces, settings });
  // One catalog serves both the device's spend and the pricing of runs, so the two work from the
  // same prices.
  const prices = new PriceCatalog({ settings, log });
  const apiCredentials = new ApiCredentialStore(database);
  const spend = new DeviceSpend({
    database,
    settings,
    catalog: prices,
    // Being a function, this reads the stored credential each time it is called, so an address
    // saved later is seen without building `spend` again.
    ownServer() {
      // Turns both a missing credential and a null address into undefined, leaving
      // `settledCredential` to settle the address.
      const baseUrl = apiCredentials.find("custom-openai")?.baseUrl ?? undefined;
      return settledCredential("custom-openai", { apiKey: "", baseUrl }).baseUrl ?? "";
    },
  });
  // Shared with the API credentials below and also returned. It is a different object from
  // `usage`, whose `onRecorded` hook leads to the cost writes.
  const deviceUsage = new DeviceUsage(database);
  // Both arguments are lookups by thread id, so the service asks for a thread's workspace and
  // place when it needs them and does not hold on to what was true at startup.
  const files = new WorkspaceFileService(
    (threadId) => workspaces.forThread(threadId),
    (threadId) => recordedPlace(placeSources, threadId),
  );
  const pricing = new RunPricing({ database, catalog: prices });
  const goals = new LocalGoals(database);
  const wakeups = new LocalThreadWakeups(database);
  const forumMentions = new LocalForumMentions(database);
  // The forum takes the mentions store as an argument, so that store has to exist first. The Tarn
  // stores later receive the same two objects.
  const forum = new LocalForum(database, forumMentions);
  const forumAttachments = new ForumAttachments(database, log);
  // Web artifacts and run media share this one object, so both keep to the same files under the
  // data directory.
  const artifactFiles = new ArtifactFiles(database.dataDir);
  const webArtifacts = new WebArtifacts(database, artifactFiles);
  /** Where the pages lie that a thread's agent writes. */
  const pagesOf = (threadId: string) => {
    // A thread without a recorded place yields that empty answer unchanged, and `placeFolder` is
    // not called. Both the pages and the previews of artifacts use this lookup, so they agree on
    // the folder.
    const place = recordedPlace(placeSources, threadId);
    return place && placeFolder(place);
  };
  const mcpServers = new ServerTools();
  // What the device's and the project's MCP have in common. They share one `ServerTools`, which is
  // also returned as `mcpServers`, so telling that object that a run has ended reaches the tools
  // of both.
  const outside = { store: new McpStore(database), servers: mcpServers, env: process.env };
  // The keychain functions are optional, so `unlock` and `seal` may be undefined here. The secret
  // stores below leave the property out instead when its function is missing.
  const mcp = new LocalMcp({
    ...outside,
    unlock: keychain.unlockMcpCredential,
    seal: keychain.sealMcpCredential,
    fetch,
  });
  const projectMcp = new ProjectMcp({
    ...outside,
    settings,
    // Goes through `assertGrant` at each call and does not remember the path, so a folder whose
    // grant no longer holds makes the lookup reject.
    root: async (projectId) => (await projects.assertGrant(projectId)).hostPath,
  });
  // Services written out inside this object are not needed by another one built here. Give a
  // service a constant above once a second one has to share it.
  return {
    database,
    settings,
    projects,
    runs,
    threads,
    holds,
    workspaces,
    delivery: new Delivery({ database, workspaces }),
    placeSources,
    prices,
    environmentConfigs: new ProjectEnvironmentConfigs(database),
    prebuiltSources: new PrebuiltSources(join(database.dataDir, "prebuilt-sources")),
    files,
    artifactPages: new ArtifactPages(pagesOf),
    artifactPreviews: new ArtifactPreviews({ webArtifacts, rootOf: pagesOf }),
    usage: new Usage(database),
    deviceUsage,
    pricing,
    spend,
    apiCredentials: new ApiCredentials({
      store: apiCredentials,
      // Ties the use of a credential to the device's spend. For `custom-openai` the check is asked
      // about `api:custom-openai/budget-check`.
      beforeUse: (provider) => spend.assertCanStart(`api:${provider}/budget-check`),
      ...(keychain.unlockApiCredential && { unlock: keychain.unlockApiCredential }),
      usage: deviceUsage,
      installationId: database.installationId,
      log,
    }),
    sandboxSecrets: new SandboxSecrets({
      store: new SandboxSecretStore(database),
      ...(keychain.unlockSandboxSecrets && { unlock: keychain.unlockSandboxSecrets }),
    }),
    onePassword: new LocalOnePassword({
      store: new OnePasswordSettingsStore(database),
      ...(keychain.unlockOnePasswordToken && { unlock: keychain.unlockOnePasswordToken }),
    }),
    mcp,
    mcpServers,
    mcpSignIns: new LocalMcpOAuth({ mcp }),
    projectMcp,
    runServers: new RunServers({
      device: mcp,
      project: projectMcp,
      // Looks the project up through the thread at the time of the call, so callers need to know
      // only the thread id.
      projectOf: (threadId) => threads.get(threadId).projectId,
      log,
    }),
    installationSecrets: new InstallationSecrets({ database, keychain }),
    artifacts: new RunArtifacts(database),
    attachments: new RunAttachments(database, log),
    runMedia: new RunMedia(database, artifactFiles),
    webArtifacts,
    produced: new ProducedAttachments(database),
    goals,
    wakeups,
    savedPrompts: new SavedPrompts(database),
    skills: new Skills(database),
    todos: new LocalTodos(database, log),
    comments: new ThreadComments(database),
    wireframes: new WireframeShares(database),
    forum,
    forumMentions,
    forumAttachments,
    ...openTarnStores({
      database,
      projects,
      runs,
      threads,
      goals,
      wakeups,
      forum,
      forumMentions,
      forumAttachments,
      prices: {
        // The parameter `runs` hides the store of that name inside this arrow. Wrapping the two
        // methods also keeps them bound to `pricing` and `spend`, which a bare method reference
        // would lose.
        costsForRuns: (runs) => pricing.costsForRuns(runs),
        effectiveForRuns: (runIds) => spend.effectiveForRuns(runIds),
      },
    }),
    wiki: new LocalWiki(database, log),
    consultationReplies: new ConsultationReplies(database),
    notifications: new Notifications(database),
  };
}

/**
 * Derived from the returned object, so a store added there, or by `openTarnStores`, appears in
 * this type by itself.
 */
export type Stores = ReturnType<typeof openStores>;
