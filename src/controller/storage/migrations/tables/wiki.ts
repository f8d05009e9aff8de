/**
 * SQL text that sets up SQLite storage for wiki spaces and for the pages and assets in them. Pages
 * and assets point to their space, and a project's space to its project, by cascading foreign
 * keys, so deleting a project clears the whole chain while SQLite enforces foreign keys. The
 * partial indexes allow one space for the organisation and one for each project. `IF NOT EXISTS`
 * lets a statement run again over a table that is already there.
 */
export const wikiSpaces = `
  CREATE TABLE IF NOT EXISTS wiki_spaces (
    id TEXT PRIMARY KEY,
    project_id TEXT REFERENCES projects(id) ON DELETE CASCADE,
    owner_kind TEXT NOT NULL CHECK(owner_kind IN ('org','project')),
    name TEXT NOT NULL,
    slug TEXT NOT NULL UNIQUE,
    can_edit_policy TEXT NOT NULL DEFAULT 'members' CHECK(can_edit_policy IN ('members','admins')),
    head TEXT,
    indexed_revision TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    CHECK((owner_kind = 'org' AND project_id IS NULL) OR (owner_kind = 'project' AND project_id IS NOT NULL))
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS wiki_spaces_org_default_unique ON wiki_spaces(owner_kind)
    WHERE owner_kind = 'org';
  CREATE UNIQUE INDEX IF NOT EXISTS wiki_spaces_project_unique ON wiki_spaces(project_id)
    WHERE owner_kind = 'project';
`;

/**
 * A path is unique within its space only, so two spaces may both hold `a.md`. `json_valid` turns
 * away malformed text but would take `{}` as well as `[]`.
 */
export const wikiPages = `
  CREATE TABLE IF NOT EXISTS wiki_pages (
    id TEXT PRIMARY KEY,
    space_id TEXT NOT NULL REFERENCES wiki_spaces(id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    title TEXT NOT NULL,
    aliases_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(aliases_json)),
    tags_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(tags_json)),
    excerpt TEXT NOT NULL DEFAULT '',
    search_text TEXT NOT NULL DEFAULT '',
    size_bytes INTEGER NOT NULL DEFAULT 0 CHECK(size_bytes >= 0),
    outgoing_links_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(outgoing_links_json)),
    broken_links_json TEXT NOT NULL DEFAULT '[]' CHECK(json_valid(broken_links_json)),
    source_commit TEXT NOT NULL,
    freshness_date TEXT,
    archived_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE(space_id, path)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS wiki_pages_by_updated ON wiki_pages(space_id, updated_at DESC);
`;

/**
 * Unlike a page, an asset has no default size: an insert must give one, and 0 passes.
 */
export const wikiAssets = `
  CREATE TABLE IF NOT EXISTS wiki_assets (
    id TEXT PRIMARY KEY,
    space_id TEXT NOT NULL REFERENCES wiki_spaces(id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    mime_type TEXT NOT NULL,
    size_bytes INTEGER NOT NULL CHECK(size_bytes >= 0),
    source_commit TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE(space_id, path)
  ) STRICT;
`;
