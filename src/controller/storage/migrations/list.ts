/*
 * Builds the ordered list that takes a database from empty to its present layout. Table modules
 * supply SQL texts, columns() supplies steps that skip columns already there, and a few functions
 * rewrite rows; migration() binds them to a number, and running an entry passes one connection
 * through its steps. Later entries lean on earlier ones: web_artifacts is made in 30 and gains
 * source_thread_id in 31, and with the two swapped ALTER TABLE would fail for want of the table.
 * Nothing here records which version a file has reached or opens a transaction, so that falls to
 * whoever runs the entries.
 */
import type { Connection } from "../connection.ts";
import { columns, hasColumn } from "./columns.ts";
import { deliveryRepoKeys } from "./delivery-repo-keys.ts";
import { renameEngine } from "./model-settings.ts";
import { runPurposes } from "./run-purposes.ts";
import * as artifacts from "./tables/artifacts.ts";
import * as comments from "./tables/comments.ts";
import * as connections from "./tables/connections.ts";
import * as core from "./tables/core.ts";
import * as delivery from "./tables/delivery.ts";
import * as forum from "./tables/forum.ts";
import * as history from "./tables/history.ts";
import * as library from "./tables/library.ts";
import * as notifications from "./tables/notifications.ts";
import * as plans from "./tables/plans.ts";
import * as runs from "./tables/runs.ts";
import * as sandbox from "./tables/sandbox.ts";
import * as tarn from "./tables/tarn.ts";
import * as usage from "./tables/usage.ts";
import * as wiki from "./tables/wiki.ts";

/**
 * One numbered change to the layout. The number and the function are read-only and hold no
 * database of their own, so the same entry can be applied to many connections, as the layout tests
 * do with files and in-memory databases.
 */
export interface Migration {
  /**
   * Numbers start at 1 and have no gaps: the entry at index 59 has version 60. The stepwise layout
   * test checks that each version is its index plus one, so an entry put in the middle or taken
   * out breaks it.
   */
  readonly version: number;
  /**
   * Works synchronously and returns nothing, so an exception is its one sign of failure. The entry
   * doesn't check whether it has run already; from version 24 on its steps see to that themselves,
   * while a second run of version 3 would fail on the index it creates without IF NOT EXISTS.
   */
  readonly up: (sqlite: Connection) => void;
}

/** SQL to execute, or an action for what SQL alone cannot say. */
type Step = string | ((sqlite: Connection) => void);

/**
 * Gathers the steps and runs none of them until up is called. Texts and functions share one
 * sequence, so each can build on the step before it: version 27 first adds
 * contextual_followup_of_run_id and then indexes it, and the other way round the index would name
 * a column that does not exist.
 */
function migration(version: number, ...steps: Step[]): Migration {
  return {
    version,
    up(sqlite) {
      // A step that throws ends the loop, and the error passes to the caller with the earlier
      // steps already applied. Undoing them is up to the transaction around the entry.
      for (const step of steps) {
        // One text may hold several statements, such as a table followed by its indexes. No values
        // are bound here, so a text must be complete SQL; a step that needs parameters or a look
        // at the database first has to be a function.
        if (typeof step === "string") sqlite.exec(step);
        else step(sqlite);
      }
    },
  };
}

/**
 * How a database came to its layout, oldest first; a new file runs them all.
 *
 * A released entry never changes, nor the text of its tables: people's files have run it. A change is a new entry at
 * the end. Entries run inside a transaction with foreign keys on, so none may rebuild a table that others reference:
 * dropping the old one would delete what cascades from its rows.
 */
export const migrations: readonly Migration[] = [
  migration(
    1,
    core.controllerOwner,
    core.installation,
    core.settings,
    core.projects,
    core.folderGrants,
    core.threads,
    core.workspaces,
    runs.runs,
    core.threadStarts,
    runs.runEvents,
    runs.runTranscripts,
    usage.usageReceipts,
    usage.modelCalls,
    sandbox.sandboxes,
  ),
  migration(
    2,
    columns("folder_grants", { include_untracked: "INTEGER NOT NULL DEFAULT 1 CHECK(include_untracked IN (0,1))" }),
    columns("workspaces", { include_untracked: "INTEGER NOT NULL DEFAULT 1 CHECK(include_untracked IN (0,1))" }),
    sandbox.projectEnvFiles,
  ),
  migration(
    3,
    columns("run_events", { ts: "INTEGER NOT NULL DEFAULT 0", source_key: "TEXT" }),
    "CREATE UNIQUE INDEX run_events_by_source ON run_events(run_id, source_key) WHERE source_key IS NOT NULL",
  ),
  migration(
    4,
    columns("threads", {
      title_source: "TEXT CHECK(title_source IS NULL OR title_source IN ('classifier','user'))",
    }),
    columns("runs", {
      classified_mode: "TEXT",
      classification_json: "TEXT CHECK(classification_json IS NULL OR json_valid(classification_json))",
      response_classification_json:
        "TEXT CHECK(response_classification_json IS NULL OR json_valid(response_classification_json))",
    }),
    runs.runArtifacts,
    runs.threadMcpTokens,
    history.threadContextWindows,
    history.threadHistoryEntries,
  ),
  migration(5, columns("threads", { starred_at: "TEXT", pinned_at: "TEXT" })),
  migration(
    6,
    columns("runs", {
      pending_attention: "TEXT CHECK(pending_attention IS NULL OR pending_attention IN ('question','permission'))",
      pending_attention_token: "TEXT",
    }),
  ),
  migration(7, library.savedPrompts),
  migration(8, runs.runAttachments),
  migration(9, sandbox.sandboxPorts),
  migration(10, columns("projects", { removed_at: "TEXT" })),
  migration(11, library.skills, library.skillPreferences),
  migration(
    12,
    columns("runs", { parent_run_id: "TEXT", bot_slug: "TEXT" }),
    "CREATE INDEX runs_by_parent ON runs(parent_run_id)",
  ),
  migration(13, delivery.threadBranches, delivery.threadCommits),
  migration(
    14,
    notifications.notifications,
    notifications.notificationEvents,
    // What had ended before there were notifications must not raise one now.
    notifications.settleEndedRuns,
  ),
  migration(15, comments.threadComments),
  migration(16, history.threadHistoryIndexedRuns, history.threadHistorySearch),
  migration(17, wiki.wikiSpaces, wiki.wikiPages),
  migration(18, connections.mcpCustomTypes, connections.mcpConnections, connections.mcpToolCatalog),
  migration(19, wiki.wikiAssets),
  migration(20, artifacts.wireframeShares),
  migration(21, delivery.threadPushes, delivery.threadPrs),
  migration(22, usage.runCostSnapshots),
  migration(
    23,
    forum.forumTopics,
    forum.forumPosts,
    forum.forumPostRevisions,
    forum.forumReactions,
    forum.forumAttachments,
  ),

  // From here on an entry may meet a file that already has its changes, and then leaves it as it is.
  migration(
    24,
    columns("threads", { starter_kind: "TEXT CHECK(starter_kind IS NULL OR starter_kind IN ('template'))" }),
  ),
  migration(
    25,
    columns("notifications", {
      kind: "TEXT NOT NULL DEFAULT 'notification' CHECK(kind IN ('notification','mention'))",
    }),
  ),
  migration(
    26,
    columns("threads", { run_settings_json: "TEXT CHECK(run_settings_json IS NULL OR json_valid(run_settings_json))" }),
  ),
  migration(
    27,
    columns("runs", { contextual_followup_of_run_id: "TEXT" }),
    `CREATE INDEX IF NOT EXISTS runs_contextual_followup ON runs(contextual_followup_of_run_id)
      WHERE contextual_followup_of_run_id IS NOT NULL`,
  ),
  migration(28, columns("threads", { agent_slug: "TEXT" }), forum.forumMentions),
  migration(29, columns("notifications", { anchor: "TEXT" })),
  migration(30, artifacts.webArtifacts, artifacts.webArtifactRevisions, artifacts.artifacts),
  migration(
    31,
    columns("web_artifacts", { source_thread_id: "TEXT" }),
    columns("web_artifact_revisions", { feedback_submission_id: "TEXT" }),
    artifacts.webArtifactFeedbackDrafts,
    artifacts.webArtifactFeedback,
  ),
  migration(32, columns("runs", { queue_hold_token: "TEXT", queue_hold_until: "TEXT" })),
  migration(33, sandbox.installationSecrets),
  migration(34, connections.apiCredentials),
  migration(35, usage.deviceUsageReceipts),
  migration(36, core.projectRepoDirs),
  migration(37, sandbox.sandboxSecretsTable),
  migration(38, sandbox.projectOnepassword, sandbox.sandboxSecretsTable, core.projectRepoDirs),
  migration(
    39,
    columns("thread_prs", {
      decided_at_from_github: "INTEGER NOT NULL DEFAULT 0 CHECK(decided_at_from_github IN (0,1))",
    }),
  ),
  migration(40, "DROP TABLE IF EXISTS project_env_files"),
  migration(41, deliveryRepoKeys),
  migration(42, columns("threads", { base_branch: "TEXT" })),
  migration(43, sandbox.projectEnvironmentConfigs, sandbox.workspaceRepoEnvironmentOverrides),
  migration(44, columns("threads", { delivery_settings_json: "TEXT" }), (sqlite) => {
    // The check guards the column and the update together. If only the ALTER were skipped on a
    // repeated run, the update would also mark runs that ended since the first one. On the first
    // run a 'done' row becomes 1, while a 'queued', 'preparing' or 'running' row keeps the default
    // 0, as do rows inserted later without a value.
    if (hasColumn(sqlite, "runs", "delivery_checked")) return;
    // Work that had ended before must not be delivered by surprise now.
    sqlite.exec(`
      ALTER TABLE runs ADD COLUMN delivery_checked INTEGER NOT NULL DEFAULT 0 CHECK(delivery_checked IN (0,1));
      UPDATE runs SET delivery_checked = 1 WHERE status NOT IN ('queued','preparing','running');
    `);
  }),
  migration(
    45,
    columns("runs", {
      suspend_checkpoint_json: "TEXT CHECK(suspend_checkpoint_json IS NULL OR json_valid(suspend_checkpoint_json))",
    }),
  ),
  migration(46, (sqlite) => {
    // hasColumn also answers false when the table itself is absent, so this one test covers a file
    // that has never had sandbox_runtime. Once the column is there, the return keeps the insert
    // below from copying the sandboxes in again.
    if (hasColumn(sqlite, "sandbox_runtime", "mode")) return;
    // This has to come before the insert, which needs the table. Only sandboxes in phase 'created'
    // or 'running' get a row, with their own updated_at carried over; those in another phase get
    // none from this step.
    sqlite.exec(sandbox.sandboxRuntime);
    // Sandboxes from before run all their services and apps.
    sqlite.exec(`
      INSERT INTO sandbox_runtime (workspace_id, mode, updated_at)
        SELECT workspace_id, 'full', updated_at FROM sandboxes WHERE phase IN ('created','running')
    `);
  }),
  migration(
    47,
    columns("runs", {
      prompt_origin: "TEXT NOT NULL DEFAULT 'manual' CHECK(prompt_origin IN ('manual','automation'))",
      github_context_json: "TEXT CHECK(github_context_json IS NULL OR json_valid(github_context_json))",
    }),
    delivery.githubPrWatch,
    delivery.githubPostedComments,
  ),
  migration(
    48,
    columns("threads", {
      folder_source: "TEXT CHECK(folder_source IS NULL OR folder_source IN ('folder','origin'))",
    }),
  ),
  migration(49, plans.threadGoals, plans.threadGoalCriteria, plans.goalTurnAccounting),
  migration(
    50,
    columns("projects", { internal_kind: "TEXT CHECK(internal_kind IS NULL OR internal_kind='tarn')" }),
    tarn.tarnScopes,
    tarn.tarnTurns,
    tarn.tarnWorkstreams,
    tarn.tarnWorkerOutcomes,
  ),
  migration(
    51,
    tarn.tarnTurnOrigins,
    columns("tarn_turns", {
      autonomy_revision: "INTEGER",
      cycle_id: "TEXT",
      retry_attempt: "INTEGER NOT NULL DEFAULT 0",
      not_before: "TEXT",
    }),
    columns("tarn_workstreams", {
      turn_id: "TEXT",
      cycle_id: "TEXT",
      autonomy: "TEXT NOT NULL DEFAULT 'guided' CHECK(autonomy IN ('guided','autonomous'))",
      goal_id: "TEXT",
      review_state: "TEXT NOT NULL DEFAULT 'open' CHECK(review_state IN ('open','resolved','dismissed'))",
      reviewed_run_id: "TEXT",
      review_reason: "TEXT",
      resolved_at: "TEXT",
      dismissed_at: "TEXT",
    }),
    tarn.tarnAutonomy,
    tarn.tarnAutonomyEvents,
    tarn.tarnCycles,
    tarn.tarnTurnClaims,
    tarn.tarnWorkerQuestions,
    tarn.tarnWorkerReads,
  ),
  migration(52, runs.workerControls),
  migration(
    53,
    columns("threads", { place: "TEXT NOT NULL DEFAULT 'sandbox' CHECK(place IN ('sandbox','directory'))" }),
  ),
  migration(54, columns("threads", { start_dir: "TEXT NOT NULL DEFAULT ''" })),
  migration(55, plans.threadWakeups),
  migration(56, (sqlite) => renameEngine(sqlite, "mastra", "api")),
  migration(57, plans.projectTodos, plans.projectTodoAttachments),
  migration(58, runPurposes),
  // What looked like a link in code counted as one, and links to other spaces as broken.
  migration(59, "UPDATE wiki_spaces SET indexed_revision = NULL"),
  migration(60, "CREATE INDEX IF NOT EXISTS web_artifact_revisions_by_run ON web_artifact_revisions(run_id)"),
];
