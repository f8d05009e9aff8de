// As first released; columns added since stand in ../list.ts.

export const threadBranches = `
  CREATE TABLE IF NOT EXISTS thread_branches (
    thread_id TEXT PRIMARY KEY REFERENCES threads(id),
    branch_name TEXT NOT NULL,
    base_sha TEXT NOT NULL,
    tip_sha TEXT,
    committed_json TEXT NOT NULL DEFAULT '{}' CHECK(json_valid(committed_json)),
    merged_sha TEXT,
    merged_into TEXT,
    merged_at TEXT,
    recommit_run_id TEXT,
    recommit_attempt INTEGER NOT NULL DEFAULT 0 CHECK(recommit_attempt >= 0),
    merging_sha TEXT,
    merging_into TEXT,
    merging_paths_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(merging_paths_json)),
    merging_run_id TEXT,
    landing_into TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * The key pairs thread and sha, so the same commit can be recorded under two threads but only once
 * in each. run_id is nullable and has no foreign key, so a commit can stand without a run. The
 * three counts accept 0 but no negative number.
 */
export const threadCommits = `
  CREATE TABLE IF NOT EXISTS thread_commits (
    thread_id TEXT NOT NULL REFERENCES threads(id),
    sha TEXT NOT NULL,
    run_id TEXT,
    short_sha TEXT NOT NULL,
    message TEXT NOT NULL,
    branch_name TEXT NOT NULL,
    parent_sha TEXT NOT NULL,
    author_name TEXT NOT NULL,
    author_email TEXT NOT NULL,
    files_changed INTEGER NOT NULL CHECK(files_changed >= 0),
    additions INTEGER NOT NULL CHECK(additions >= 0),
    deletions INTEGER NOT NULL CHECK(deletions >= 0),
    files_json TEXT NOT NULL CHECK(json_valid(files_json)),
    created_at TEXT NOT NULL,
    PRIMARY KEY(thread_id, sha)
  ) STRICT;
`;

/**
 * One row per thread holds a single push, not a history: a later push, even of another branch or
 * to another remote, has to overwrite it.
 */
export const threadPushes = `
  CREATE TABLE IF NOT EXISTS thread_pushes (
    thread_id TEXT PRIMARY KEY REFERENCES threads(id),
    branch_name TEXT NOT NULL,
    remote TEXT NOT NULL,
    remote_url TEXT NOT NULL,
    sha TEXT NOT NULL,
    pushed_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * pr_number is not in the key. If number 12 is closed and number 15 is opened from the same head
 * branch of the same repository, both map to one row for that thread, and the second has to update
 * it.
 */
export const threadPrs = `
  CREATE TABLE IF NOT EXISTS thread_prs (
    thread_id TEXT NOT NULL REFERENCES threads(id),
    repo_full_name TEXT NOT NULL,
    head_repo_full_name TEXT NOT NULL,
    head_branch TEXT NOT NULL,
    base_branch TEXT NOT NULL,
    pr_number INTEGER NOT NULL CHECK(pr_number > 0),
    pr_url TEXT NOT NULL,
    title TEXT NOT NULL,
    status TEXT NOT NULL CHECK(status IN ('open','closed','merged')),
    draft INTEGER NOT NULL DEFAULT 0 CHECK(draft IN (0,1)),
    head_sha TEXT,
    merged_at TEXT,
    closed_at TEXT,
    last_synced_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY(thread_id, repo_full_name, head_branch)
  ) STRICT;
`;

/**
 * The key includes repo_dir, so one thread can watch the same pull request from two directories,
 * each with its own marks. A new row starts with both marks at 0 and baselined at 0, and keeps
 * those values until a writer changes them.
 */
export const githubPrWatch = `
  CREATE TABLE IF NOT EXISTS github_pr_watch (
    thread_id TEXT NOT NULL REFERENCES threads(id),
    repo_dir TEXT NOT NULL,
    repo_full_name TEXT NOT NULL,
    pr_number INTEGER NOT NULL CHECK(pr_number > 0),
    fingerprint TEXT,
    review_mark INTEGER NOT NULL DEFAULT 0,
    comment_mark INTEGER NOT NULL DEFAULT 0,
    ci_handled_sha TEXT,
    baselined INTEGER NOT NULL DEFAULT 0 CHECK(baselined IN (0,1)),
    last_checked_at TEXT,
    updated_at TEXT NOT NULL,
    PRIMARY KEY(thread_id, repo_dir, repo_full_name, pr_number)
  ) STRICT;
`;

/**
 * The kind belongs to the key because the same number may occur in different kinds: ('review', 7)
 * and ('issue_comment', 7) are two rows. thread_id has no foreign key here, so a row doesn't need
 * its thread to exist.
 */
export const githubPostedComments = `
  CREATE TABLE IF NOT EXISTS github_posted_comments (
    kind TEXT NOT NULL CHECK(kind IN ('review_comment','issue_comment','review')),
    comment_id INTEGER NOT NULL,
    repo_full_name TEXT NOT NULL,
    pr_number INTEGER NOT NULL,
    thread_id TEXT NOT NULL,
    run_id TEXT,
    created_at TEXT NOT NULL,
    PRIMARY KEY(kind, comment_id)
  ) STRICT;
`;
