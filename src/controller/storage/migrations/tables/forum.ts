/**
 * Supplies the SQL for a project's forum: topics hold posts, and posts hold revisions, reactions
 * and mentions of bots. Deleting a topic cascades down through all of these where foreign keys are
 * enforced; attachments hang on the project instead and stay. Topics and posts need a person or a
 * bot as author, and the check lets both be set. The topic index puts pinned topics first, then
 * those with the latest post.
 */
export const forumTopics = `
  CREATE TABLE IF NOT EXISTS forum_topics (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    title TEXT NOT NULL CHECK(length(title) BETWEEN 1 AND 300),
    topic_type TEXT NOT NULL,
    state TEXT NOT NULL DEFAULT 'open',
    pinned INTEGER NOT NULL DEFAULT 0 CHECK(pinned IN (0,1)),
    author_user_id TEXT,
    author_bot_slug TEXT,
    source_thread_id TEXT,
    source_run_id TEXT,
    last_post_at TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    CHECK(author_user_id IS NOT NULL OR author_bot_slug IS NOT NULL)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS forum_topics_by_project ON forum_topics(project_id, pinned DESC, last_post_at DESC);
`;

/**
 * SQLite's length() counts characters for text, so the limit of 64000 is not a byte limit, and an
 * empty body is refused.
 */
export const forumPosts = `
  CREATE TABLE IF NOT EXISTS forum_posts (
    id TEXT PRIMARY KEY,
    topic_id TEXT NOT NULL REFERENCES forum_topics(id) ON DELETE CASCADE,
    body TEXT NOT NULL CHECK(length(body) BETWEEN 1 AND 64000),
    author_user_id TEXT,
    author_bot_slug TEXT,
    source_run_id TEXT,
    kind TEXT NOT NULL DEFAULT 'reply' CHECK(kind IN ('reply','interim_ack')),
    edited_at TEXT,
    created_at TEXT NOT NULL,
    CHECK(author_user_id IS NOT NULL OR author_bot_slug IS NOT NULL)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS forum_posts_by_topic ON forum_posts(topic_id, created_at);
`;

export const forumPostRevisions = `
  CREATE TABLE IF NOT EXISTS forum_post_revisions (
    id TEXT PRIMARY KEY,
    post_id TEXT NOT NULL REFERENCES forum_posts(id) ON DELETE CASCADE,
    patch TEXT NOT NULL,
    edited_by_user_id TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS forum_post_revisions_by_post ON forum_post_revisions(post_id, created_at);
`;

/**
 * The three-part key lets a person put several emoji on a post, but each of them once.
 */
export const forumReactions = `
  CREATE TABLE IF NOT EXISTS forum_reactions (
    post_id TEXT NOT NULL REFERENCES forum_posts(id) ON DELETE CASCADE,
    emoji TEXT NOT NULL,
    author_user_id TEXT NOT NULL,
    created_at TEXT NOT NULL,
    PRIMARY KEY(post_id, emoji, author_user_id)
  ) STRICT;
`;

/**
 * No column ties a file to a post or topic. An empty file is refused by byte_size > 0, and the
 * digest is checked for its length of 64 characters, not for its content.
 */
export const forumAttachments = `
  CREATE TABLE IF NOT EXISTS forum_attachments (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    uploaded_by_user_id TEXT,
    source_run_id TEXT,
    filename TEXT NOT NULL,
    media_type TEXT NOT NULL,
    byte_size INTEGER NOT NULL CHECK(byte_size > 0),
    sha256 TEXT NOT NULL CHECK(length(sha256) = 64),
    created_at TEXT NOT NULL
  ) STRICT;
`;

/**
 * Two partial unique indexes guard the work. One allows a single 'running' mention per topic and
 * bot, so others may wait as 'pending' but can't start until it leaves that status. The other
 * allows one row per post and bot in whatever status, so trying again after 'failed' means reusing
 * the row. Mentions without a post_id are exempt from the second.
 */
export const forumMentions = `
  CREATE TABLE IF NOT EXISTS forum_mentions (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id),
    topic_id TEXT NOT NULL REFERENCES forum_topics(id) ON DELETE CASCADE,
    post_id TEXT REFERENCES forum_posts(id) ON DELETE CASCADE,
    target_bot_slug TEXT NOT NULL,
    mentioned_by_user_id TEXT,
    mentioned_by_bot_slug TEXT,
    depth INTEGER NOT NULL DEFAULT 0 CHECK(depth >= 0),
    status TEXT NOT NULL DEFAULT 'pending' CHECK(status IN ('pending','running','answered','skipped','failed')),
    trigger_kind TEXT NOT NULL DEFAULT 'mention' CHECK(trigger_kind IN ('mention','reply')),
    thread_id TEXT,
    run_id TEXT,
    reply_post_id TEXT,
    detail TEXT,
    claimed_at TEXT,
    created_at TEXT NOT NULL,
    finished_at TEXT
  ) STRICT;
  CREATE UNIQUE INDEX IF NOT EXISTS forum_mentions_running ON forum_mentions(topic_id, target_bot_slug)
    WHERE status = 'running';
  CREATE UNIQUE INDEX IF NOT EXISTS forum_mentions_delivery ON forum_mentions(post_id, target_bot_slug)
    WHERE post_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS forum_mentions_by_topic ON forum_mentions(topic_id, created_at);
  CREATE INDEX IF NOT EXISTS forum_mentions_by_run ON forum_mentions(run_id) WHERE run_id IS NOT NULL;
`;
