/**
 * Stores the comments of a thread, with replies pointing to their parent in the same table. The
 * table's own checks tie columns together: a location's kind and JSON are both set or both null,
 * and a comment by a model must carry consultation_json. The partial unique index lets a trigger
 * comment be named by at most one row, while rows without a trigger are unlimited.
 */
export const threadComments = `
  CREATE TABLE IF NOT EXISTS thread_comments (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id),
    parent_comment_id TEXT REFERENCES thread_comments(id),
    author_kind TEXT NOT NULL CHECK(author_kind IN ('person','model')),
    author_name TEXT NOT NULL,
    author_engine_id TEXT,
    body TEXT NOT NULL CHECK(length(body) <= 64000),
    location_kind TEXT CHECK(location_kind IS NULL OR location_kind IN ('message','code','preview','wireframe','contextual')),
    location_json TEXT CHECK(location_json IS NULL OR json_valid(location_json)),
    mentions_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(mentions_json)),
    consultation_run_id TEXT,
    trigger_comment_id TEXT,
    consultation_json TEXT CHECK(consultation_json IS NULL OR json_valid(consultation_json)),
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    CHECK((location_kind IS NULL) = (location_json IS NULL)),
    CHECK(author_kind = 'person' OR consultation_json IS NOT NULL)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS thread_comments_by_thread ON thread_comments(thread_id, created_at, id);
  CREATE INDEX IF NOT EXISTS thread_comments_by_parent ON thread_comments(parent_comment_id)
    WHERE parent_comment_id IS NOT NULL;
  CREATE UNIQUE INDEX IF NOT EXISTS thread_comments_by_trigger ON thread_comments(trigger_comment_id)
    WHERE trigger_comment_id IS NOT NULL;
`;
