// As first released; columns added since stand in ../list.ts.

export const webArtifacts = `
  CREATE TABLE IF NOT EXISTS web_artifacts (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL UNIQUE,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    run_id TEXT REFERENCES runs(id),
    title TEXT NOT NULL,
    visibility TEXT NOT NULL CHECK(visibility IN ('private','public','revoked')),
    status TEXT NOT NULL DEFAULT 'active' CHECK(status IN ('active','archived')),
    entry_path TEXT NOT NULL,
    revision_id TEXT NOT NULL,
    source_dir TEXT,
    created_at TEXT NOT NULL,
    revised_at TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS web_artifacts_by_created ON web_artifacts(created_at DESC, id);
  CREATE INDEX IF NOT EXISTS web_artifacts_by_thread ON web_artifacts(thread_id);
`;

/**
 * The version is unique within an artifact, so two artifacts can each have a version 1.
 * web_artifacts.revision_id has no foreign key back to this table, which lets the artifact row go
 * in first and the revision that references it second.
 */
export const webArtifactRevisions = `
  CREATE TABLE IF NOT EXISTS web_artifact_revisions (
    id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES web_artifacts(id),
    version INTEGER NOT NULL CHECK(version > 0),
    title TEXT NOT NULL,
    entry_path TEXT NOT NULL,
    files_json TEXT NOT NULL CHECK(json_valid(files_json)),
    feedback_json TEXT NOT NULL CHECK(json_valid(feedback_json)),
    parent_revision_id TEXT,
    restored_from_id TEXT,
    run_id TEXT,
    summary TEXT,
    created_at TEXT NOT NULL,
    UNIQUE(artifact_id, version)
  ) STRICT;
`;

/**
 * The revision is the primary key, so it has at most one draft, and saving again must replace or
 * update that row. A version of 0 is refused.
 */
export const webArtifactFeedbackDrafts = `
  CREATE TABLE IF NOT EXISTS web_artifact_feedback_drafts (
    revision_id TEXT PRIMARY KEY REFERENCES web_artifact_revisions(id),
    response_json TEXT NOT NULL CHECK(json_valid(response_json)),
    version INTEGER NOT NULL CHECK(version > 0),
    updated_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * Unlike drafts, a revision may have many of these rows. run_id is required but has no foreign
 * key, so the table accepts an id that runs does not hold. The first index serves an artifact's
 * feedback newest first.
 */
export const webArtifactFeedback = `
  CREATE TABLE IF NOT EXISTS web_artifact_feedback (
    id TEXT PRIMARY KEY,
    artifact_id TEXT NOT NULL REFERENCES web_artifacts(id),
    revision_id TEXT NOT NULL REFERENCES web_artifact_revisions(id),
    response_json TEXT NOT NULL CHECK(json_valid(response_json)),
    summary TEXT NOT NULL,
    intent TEXT NOT NULL CHECK(intent IN ('comment','revise')),
    status TEXT NOT NULL CHECK(status IN ('pending','delivered','failed')),
    run_id TEXT NOT NULL,
    error TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS web_artifact_feedback_by_artifact ON web_artifact_feedback(artifact_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS web_artifact_feedback_by_run ON web_artifact_feedback(run_id);
`;

/**
 * A run can record a storage key once. SQLite treats nulls in a UNIQUE constraint as distinct, so
 * rows without a run may repeat a key. Empty files are allowed, since size_bytes may be 0.
 */
export const artifacts = `
  CREATE TABLE IF NOT EXISTS artifacts (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    run_id TEXT REFERENCES runs(id),
    kind TEXT NOT NULL CHECK(kind IN ('screenshot','video','generated_image','document','poster','rrweb','env_url','log')),
    storage_key TEXT NOT NULL,
    content_type TEXT,
    size_bytes INTEGER NOT NULL CHECK(size_bytes >= 0),
    meta_json TEXT NOT NULL DEFAULT '{}' CHECK(json_valid(meta_json)),
    created_at TEXT NOT NULL,
    UNIQUE(run_id, storage_key)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS artifacts_by_thread ON artifacts(thread_id, created_at DESC);
`;

/**
 * Length counts characters of text, not bytes: 100000 pass and 100001 fail. The same content hash
 * is refused twice in one thread but may appear in another.
 */
export const wireframeShares = `
  CREATE TABLE IF NOT EXISTS wireframe_shares (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    title TEXT,
    source TEXT NOT NULL CHECK(length(source) <= 100000),
    content_hash TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE(thread_id, content_hash)
  ) STRICT;
`;
