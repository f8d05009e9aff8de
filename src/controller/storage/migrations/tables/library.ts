/**
 * Supplies the SQL for stored skills, the on or off choice for a skill, and saved prompts. A skill
 * needs at least one file by its count, and its slug is unique. The statements have no IF NOT
 * EXISTS, so each can create its table only once.
 */
export const skills = `
  CREATE TABLE skills (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL UNIQUE CHECK(length(slug) BETWEEN 1 AND 64),
    name TEXT NOT NULL CHECK(length(name) BETWEEN 1 AND 200),
    description TEXT NOT NULL CHECK(length(description) <= 2000),
    files_json TEXT NOT NULL CHECK(json_valid(files_json)),
    file_count INTEGER NOT NULL CHECK(file_count >= 1),
    byte_size INTEGER NOT NULL CHECK(byte_size >= 0),
    source_path TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * skill_ref is not a foreign key, so a preference may name something without a row in skills and
 * outlives a deleted skill.
 */
export const skillPreferences = `
  CREATE TABLE skill_preferences (
    skill_ref TEXT PRIMARY KEY,
    enabled INTEGER NOT NULL CHECK(enabled IN (0,1)),
    updated_at TEXT NOT NULL
  ) STRICT;
`;

export const savedPrompts = `
  CREATE TABLE saved_prompts (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL CHECK(length(name) BETWEEN 1 AND 160),
    prompt TEXT NOT NULL CHECK(length(prompt) BETWEEN 1 AND 32000),
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX saved_prompts_by_created ON saved_prompts(created_at DESC, id);
`;
