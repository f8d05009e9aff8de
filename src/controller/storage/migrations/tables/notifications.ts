// As first released; columns added since stand in ../list.ts.

export const notifications = `
  CREATE TABLE IF NOT EXISTS notifications (
    id TEXT PRIMARY KEY,
    title TEXT NOT NULL,
    body TEXT NOT NULL,
    tag TEXT,
    subject TEXT,
    created_at TEXT NOT NULL,
    read_at TEXT
  ) STRICT;
  CREATE INDEX IF NOT EXISTS notifications_by_created ON notifications(created_at DESC, id);
  CREATE INDEX IF NOT EXISTS notifications_unread_by_subject ON notifications(subject) WHERE read_at IS NULL;
`;

export const notificationEvents = `
  CREATE TABLE IF NOT EXISTS notification_events (
    key TEXT PRIMARY KEY,
    created_at TEXT NOT NULL
  ) STRICT;
`;

/** Has no run that ended by now raise a notification. */
export const settleEndedRuns = `
  INSERT OR IGNORE INTO notification_events (key, created_at)
    SELECT 'run:' || id, ifnull(ended_at, submitted_at) FROM runs WHERE status IN ('done','error','cancelled')`;
