/*
 * Assembles the parts of the controller that carry out operations needing more than one store. The
 * shared helpers are made first, then the hooks of the run and usage stores are connected, so that
 * the end of a run reaches the archive, the cost writes and the MCP servers. The parts returned at
 * the end draw on the same stores, claims and folders.
 */
import type { Log } from "#lib/log.ts";
import { PublishedTemplates } from "../templates/published-templates.ts";
import type { CopyHooks } from "../workspace/copies/checkpoint.ts";
import type { Admission } from "./admission.ts";
import { AgentFacade } from "./agent.ts";
import { AutomationRuns } from "./automation-runs.ts";
import { CostWrites } from "./cost-writes.ts";
import { deliverySources } from "./delivery-availability.ts";
import { EnvironmentConfigs } from "./environment-configs.ts";
import { FolderDelivery } from "./folder-delivery.ts";
import { ForumFacade } from "./forum.ts";
import { changeGoalPrompt } from "./goal-prompts.ts";
import type { Listeners } from "./listeners.ts";
import { ProjectFolders } from "./project-folders.ts";
import { ProjectsFacade } from "./projects.ts";
import { RunsFacade } from "./runs.ts";
import { SourceClaims } from "./source-claims.ts";
import { SourcesFacade } from "./sources.ts";
import type { Stores } from "./stores.ts";
import { ThreadArchive } from "./thread-archive.ts";
import { ThreadsFacade } from "./threads.ts";
import { WorkspacesFacade } from "./workspaces.ts";

type ThemesOptions = {
  stores: Stores;
  admission: Admission;
  listeners: Listeners;
  log: Log;
  copyHooks: CopyHooks | undefined;
  startersDir: string | null;
};

/**
 * What is done with the stores, one part for each theme. What a store answers by itself needs no operation here: the
 * operation table asks the store.
 */
export function themes({ stores, startersDir, ...others }: ThemesOptions) {
  const { admission, listeners, log } = others;
  const { goals, mcpServers, pricing, projects, runs, settings, usage } = stores;
  // Must be the only instance handed out here: the claims on folders live inside it, so work going
  // through a second one would not wait for work in the first.
  const claims = new SourceClaims(projects);
  const folders = new ProjectFolders({ ...stores, claims, listeners });
  // Later spreads win, so a name in `others` would replace a store of the same name.
  const services = { ...stores, ...others, claims, folders };

  const archive = new ThreadArchive(services);
  const costWrites = new CostWrites({ admission, pricing, log });
  runs.onEnded = (runId) => {
    // Not awaited, since stopping what is left may take a while. `runEnded` catches its own
    // failures, so a run that cannot be stopped does not become an unhandled rejection.
    void archive.runEnded(runId);
    costWrites.runEnded(runId);
    mcpServers.runEnded(runId);
  };
  runs.onQueuedPromptChanged = (before, prompt) => changeGoalPrompt(goals, before, prompt);
  usage.onRecorded = (runId, write) => costWrites.receiptRecorded(runId, write);

  const forumFacade = new ForumFacade(services);

  // `as const` makes this a tuple, which keeps the exact type of each part instead of an array of
  // their union.
  return [
    new ProjectsFacade({ ...services, templates: new PublishedTemplates({ settings, starters: startersDir }) }),
    new EnvironmentConfigs(services),
    new SourcesFacade(services),
    new WorkspacesFacade(services),
    new FolderDelivery(services),
    new ThreadsFacade({ ...services, archive, deliverySources }),
    new RunsFacade(services),
    new AutomationRuns(services),
    forumFacade,
    new AgentFacade({ ...services, forumFacade }),
  ] as const;
}
