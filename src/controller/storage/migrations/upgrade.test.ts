/*
 * Builds in-memory databases as they stood at an earlier version, fills them with rows, runs the
 * later migrations and checks what became of those rows. The tests share `AgingDatabase`, which
 * remembers how far it has come, and most start from the project, thread and three runs of
 * `withRuns`. A test may stop at several versions on the way, because a row can only be inserted
 * once its table and columns exist. One test calls a settings helper directly, without a database.
 */
import type { SQLInputValue } from "node:sqlite";
import { expect, test } from "vitest";
import { Connection } from "../connection.ts";
import { migrations } from "./list.ts";
import { migrateModelSettings } from "./model-settings.ts";

/**
 * Two different times, so that an expectation can tell which column a migrated time was taken
 * from.
 */
const at = "2025-03-01T10:00:00.000Z";
const later = "2025-03-01T11:00:00.000Z";

/** A database of an old version that can be written to and then brought forward. */
class AgingDatabase {
  readonly sqlite = new Connection(":memory:");
  /**
   * How many entries of the list have run, which is also where the next upgrade begins.
   */
  #version = 0;

  /**
   * Takes entries by their place in the list: going from 13 to 57 runs those at indexes 13 to 56.
   * Versions must rise from call to call, or entries would run twice.
   */
  upgrade(version: number): void {
    for (const { up } of migrations.slice(this.#version, version)) up(this.sqlite);
    this.#version = version;
  }

  /**
   * Table and column names are put into the SQL as text, since placeholders can only stand for
   * values. `Object.keys` and `Object.values` give the same order, so each value meets its column,
   * and a column left out gets its default.
   */
  insert(table: string, row: Record<string, SQLInputValue>): void {
    const columns = Object.keys(row);
    this.sqlite
      .prepare(`INSERT INTO ${table} (${columns.join()}) VALUES (${columns.map(() => "?").join()})`)
      .run(...Object.values(row));
  }

  /**
   * Gives each row as an array in the order of the selected columns, so expectations must list
   * values in that order.
   */
  rows(sql: string): unknown[][] {
    return this.sqlite
      .prepare(sql)
      .all()
      .map((row) => Object.values(row));
  }

  /**
   * Takes the table names from the database itself, so a table that a migration adds is compared
   * too, as are the ones that a full-text index keeps for itself.
   */
  everyRow(): unknown {
    const tables = this.rows("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name").flat();
    return Object.fromEntries(tables.map((table) => [table, this.rows(`SELECT * FROM ${table}`)]));
  }
}

/**
 * Stops at version 13 with one run in each of three states, of which only `done` has an end time.
 * Callers go on from there with `upgrade`.
 */
function withRuns(): AgingDatabase {
  const database = new AgingDatabase();
  database.upgrade(13);
  database.insert("projects", { id: "p", name: "P", slug: "p", created_at: at });
  database.insert("threads", { id: "t", project_id: "p", title: "T", created_at: at, updated_at: at });
  const run = { thread_id: "t", request_hash: "", intent_json: "{}", prompt: "", submitted_at: at };
  database.insert("runs", { ...run, id: "done", status: "done", ended_at: later });
  database.insert("runs", { ...run, id: "cancelled", status: "cancelled" });
  database.insert("runs", { ...run, id: "queued", status: "queued" });
  return database;
}

test("runs that ended before an upgrade raise no notification, are searchable, and are never delivered", () => {
  const database = withRuns();
  // Written before the upgrade, so the search further down has to find an entry that was there
  // already.
  database.insert("thread_history_entries", {
    run_id: "done",
    thread_id: "t",
    entry_key: "1",
    role: "user",
    body: "a café by the sea",
    occurred_at: at,
  });
  database.upgrade(57);

  // The finished run's event bears its end time, and the cancelled one, which has none, gets `at`.
  // The queued run has no event, so its end can still be told later.
  expect(database.rows("SELECT key, created_at FROM notification_events ORDER BY key")).toEqual([
    ["run:cancelled", at],
    ["run:done", later],
  ]);
  expect(database.rows("SELECT id, delivery_checked FROM runs ORDER BY id")).toEqual([
    ["cancelled", 1],
    ["done", 1],
    ["queued", 0],
  ]);

  // Counts the entries that match, asking the full-text table and not the entries themselves.
  const found = (word: string) =>
    database.rows(`SELECT rowid FROM thread_history_fts WHERE thread_history_fts MATCH '${word}'`).length;
  // Accents count in a search: `cafe` doesn't find `café`.
  expect([found("café"), found("cafe")]).toEqual([1, 0]);
  // Only the entries table is written here, so the index has to follow by itself, dropping the old
  // words as well as adding the new.
  database.sqlite.exec("UPDATE thread_history_entries SET body = 'a harbour'");
  expect([found("café"), found("harbour")]).toEqual([0, 1]);
  database.sqlite.exec("DELETE FROM thread_history_entries");
  expect(found("harbour")).toBe(0);
});

test("delivered work stays when its keys learn of repository folders", () => {
  const database = withRuns();
  database.upgrade(40);
  // The three counts differ, so a migration that mixed up columns while copying the row would
  // show.
  const commit = {
    thread_id: "t",
    sha: "abc",
    short_sha: "a",
    message: "m",
    branch_name: "b",
    parent_sha: "0",
    author_name: "n",
    author_email: "e",
    files_changed: 1,
    additions: 2,
    deletions: 3,
    files_json: "[]",
    created_at: at,
  };
  database.insert("thread_commits", commit);
  database.insert("thread_branches", {
    thread_id: "t",
    branch_name: "b",
    base_sha: "0",
    created_at: at,
    updated_at: at,
  });
  database.upgrade(57);

  expect(database.rows("SELECT sha, deletions, repo_dir FROM thread_commits")).toEqual([["abc", 3, ""]]);
  expect(database.rows("SELECT branch_name, committed_json, repo_dir FROM thread_branches")).toEqual([["b", "{}", ""]]);
  // Without a folder the commit gets the empty `repo_dir`, the same as the migrated row, and
  // collides with it. With `api` the same thread and sha pass, so the folder is part of the key.
  expect(() => database.insert("thread_commits", commit)).toThrow("UNIQUE");
  database.insert("thread_commits", { ...commit, repo_dir: "api" });
});

test("earlier sandboxes keep all their services, and earlier turns tell what started them", () => {
  const database = withRuns();
  database.upgrade(45);
  for (const [id, phase] of Object.entries({ w1: "running", w2: "prepared" })) {
    // Each workspace gets a thread of its own, and `w1` and `w2` differ in nothing else that
    // matters but the sandbox's phase.
    database.insert("threads", { id: `t-${id}`, project_id: "p", title: "", created_at: at, updated_at: at });
    const workspace = { id, project_id: "p", thread_id: `t-${id}`, status: "prepared", host_path: id };
    database.insert("workspaces", { ...workspace, source_grant_json: "{}", created_at: at });
    database.insert("sandboxes", { workspace_id: id, phase, receipt_json: "{}", updated_at: later });
  }
  // A stop halfway: the forum and turn rows go in at version 50, before the entries that give
  // turns their origin.
  database.upgrade(50);
  const topic = { id: "topic", project_id: "p", title: "T", topic_type: "tarn", author_user_id: "me" };
  database.insert("forum_topics", { ...topic, last_post_at: at, created_at: at, updated_at: at });
  database.insert("forum_posts", { id: "mine", topic_id: "topic", body: "b", author_user_id: "me", created_at: at });
  database.insert("forum_posts", { id: "its", topic_id: "topic", body: "b", author_bot_slug: "tarn", created_at: at });
  database.insert("tarn_scopes", { scope_key: "device", project_id: "p" });
  // A turn takes the id of its post, so the result shows directly which author led to which
  // origin.
  for (const post of ["mine", "its"])
    database.insert("tarn_turns", { id: post, scope_key: "device", post_id: post, created_at: at });
  database.upgrade(57);

  // Only the running sandbox gets a runtime row, and it keeps the sandbox's own time, `later`,
  // instead of the time of the upgrade.
  expect(database.rows("SELECT workspace_id, mode, updated_at FROM sandbox_runtime")).toEqual([["w1", "full", later]]);
  expect(database.rows("SELECT id, origin FROM tarn_turns ORDER BY id")).toEqual([
    ["its", "worker"],
    ["mine", "human"],
  ]);
});

test("a renamed engine is renamed in the keys and in the settings that name its models", () => {
  const database = new AgingDatabase();
  database.upgrade(55);
  const choice = { engineId: "mastra:m1", label: "mastra:m1" };
  // The same JSON under three keys shows that the key decides what is renamed. The review choice
  // changes its `engineId` but not its `models`, the provider's list does the reverse, and the
  // default project keeps both. `label` stays everywhere, though it holds the same text.
  for (const key of ["review-model-choice", "provider.models.api", "default-project"]) {
    const json = JSON.stringify({ ...choice, models: [{ value: "mastra:m2" }] });
    database.insert("settings", { key, json, updated_at: at });
  }
  const credential = { id: "c", provider: "p", label: "l", ciphertext: "x", created_at: at, updated_at: at };
  database.insert("api_credentials", { ...credential, engine: "mastra" });
  database.upgrade(57);

  expect(database.rows("SELECT engine FROM api_credentials")).toEqual([["api"]]);
  expect(database.rows("SELECT key, json, updated_at FROM settings ORDER BY key")).toEqual([
    ["default-project", JSON.stringify({ ...choice, models: [{ value: "mastra:m2" }] }), at],
    ["provider.models.api", JSON.stringify({ ...choice, models: [{ value: "api:m2" }] }), at],
    ["review-model-choice", JSON.stringify({ ...choice, engineId: "api:m1", models: [{ value: "mastra:m2" }] }), at],
  ]);
});

test("models are found by their field or by the map that they stand in", () => {
  const setting = {
    roleModels: { coder: "old:a", deep: { coder: "old:a" } },
    codeReviewModels: ["old:b", "older:b"],
    pool: [{ aiModelId: "old:c", name: "old:c" }, "old:c", 3, null, true],
  };
  // Under `roleModels` and `codeReviewModels` plain strings are models, but not one level deeper
  // in `deep`. In `pool` only the `aiModelId` field counts, so the equal `name` and the bare
  // `old:c` stay. `older:b` shows that the whole engine name has to match, not just its beginning.
  expect(migrateModelSettings(setting, "old", "new", false)).toEqual({
    roleModels: { coder: "new:a", deep: { coder: "old:a" } },
    codeReviewModels: ["new:b", "older:b"],
    pool: [{ aiModelId: "new:c", name: "old:c" }, "old:c", 3, null, true],
  });
});

test("what earlier versions cut off at work stays with the person, and only what never began waits for the next start", () => {
  const database = withRuns();
  database.upgrade(57);
  const run = { request_hash: "", intent_json: "{}", prompt: "", status: "error", prompt_origin: "automation" };
  const github = { ...run, github_context_json: "{}", submitted_at: at };
  const told = {
    started: "Tarnwick quit before this run finished.",
    unstarted: "Tarnwick quit before this run started.",
  };
  for (const id of ["begun", "waited"])
    database.insert("threads", { id, project_id: "p", title: "", created_at: at, updated_at: at });
  database.insert("runs", { ...github, id: "1", thread_id: "begun", error_message: told.started, started_at: at });
  database.insert("runs", { ...github, id: "2", thread_id: "waited", error_message: told.unstarted });
  // Runs 2 and 3 are alike but for their ids, yet only 3, the last of its thread, ends up with
  // `quit`.
  database.insert("runs", { ...github, id: "3", thread_id: "waited", error_message: told.unstarted });
  database.upgrade(58);
  // Leaves out the three runs of `withRuns`, which belong to thread `t`.
  expect(database.rows("SELECT id, purpose, end_cause FROM runs WHERE thread_id <> 't' ORDER BY id")).toEqual([
    ["1", "github-answer", "backup"],
    ["2", "github-answer", "backup"],
    ["3", "github-answer", "quit"],
  ]);
});

test("entries that meet a database in use change none of its data", () => {
  const database = withRuns();
  database.upgrade(57);
  // What an upgrade sets right for earlier work must not touch later work.
  database.sqlite.exec("UPDATE runs SET delivery_checked = 0");
  const workspace = { id: "w", project_id: "p", thread_id: "t", status: "prepared", host_path: "w" };
  database.insert("workspaces", { ...workspace, source_grant_json: "{}", created_at: at });
  // A running sandbox without a runtime row is just what the earlier upgrade filled in, so a
  // repeated entry that did so again would change the snapshot.
  database.insert("sandboxes", { workspace_id: "w", phase: "running", receipt_json: "{}", updated_at: at });
  const before = database.everyRow();
  // Calls the entries directly, past the count that `upgrade` keeps, so those that have already
  // run meet their own result.
  for (const { version, up } of migrations) if (version >= 24) up(database.sqlite);
  expect(database.everyRow()).toEqual(before);
});
