import { randomUUID } from "node:crypto";
import type { LocalInbox, LocalNotification } from "#ipc/notifications.ts";
import { localNotificationSchema } from "#ipc/notifications.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";

/** How long a read notification is kept; mentions stay. */
export const READ_RETENTION_MS = 30 * 24 * 60 * 60 * 1_000;
/** How long a subject counts as being viewed unless its window says so again. */
export const VIEWING_PRESENCE_TTL_MS = 30_000;
/** Somebody asked for the person by name: only the person's own look at it makes it read. */
export const OWN_READ_STATE_KIND = "mention";

const DEFAULT_LIMIT = 100;

/** Something that the person is to be told. */
export type InboxAlert = {
  /** Names the event, of which the person is told once at most. */
  eventKey: string;
  /** A later alert with the same tag takes the place of an unread one. */
  tag?: string | null | undefined;
  /** The thread or forum topic that it is about. */
  subject?: string | null | undefined;
  /** The place inside the subject. */
  anchor?: string | null | undefined;
  title: string;
  body: string;
  kind?: "notification" | typeof OWN_READ_STATE_KIND | undefined;
};

export type ReadTarget = { ids: readonly string[] } | { all: true } | { subject: string };

/**
 * The inbox: one row for each alert, and the events on which was decided. It also knows what a window shows right now,
 * since nobody needs to be told of what is in front of them.
 */
export class Notifications {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #now: () => number;
  /** Until when each subject counts as being viewed. */
  readonly #viewedUntil = new Map<string, number>();
  #lastWrite = Number.NEGATIVE_INFINITY;

  constructor(database: Database, now: () => number = Date.now) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#now = now;
  }

  /** Writes an alert unless its event was decided before. `viewing` tells whether the person has its subject in view. */
  recordAlert(alert: InboxAlert): { recorded: boolean; viewing: boolean } {
    return this.#database.transaction(() => {
      const now = this.#writeTime();
      const { subject = null } = alert;
      const viewing = subject !== null && this.isViewing(subject);
      const recorded = this.#decide(alert.eventKey, now);
      if (recorded) this.#write(alert, now, viewing);
      return { recorded, viewing };
    });
  }

  record(alert: InboxAlert): boolean {
    return this.recordAlert(alert).recorded;
  }

  /** Whether the event was recorded or settled before. */
  decided(eventKey: string): boolean {
    return this.#sqlite.prepare("SELECT 1 FROM notification_events WHERE key = ?").get(eventKey) !== undefined;
  }

  /** Decides that the person is not told of an event. */
  settle(eventKey: string): void {
    this.#decide(eventKey, this.#writeTime());
  }

  /** The newest notifications first. */
  list(limit = DEFAULT_LIMIT): LocalInbox {
    try {
      this.#sqlite
        .prepare("DELETE FROM notifications WHERE created_at < ? AND read_at IS NOT NULL AND kind <> ?")
        .run(instant(this.#now() - READ_RETENTION_MS), OWN_READ_STATE_KIND);
    } catch {
      // A full disk must not hide the inbox: a later look removes them.
    }
    const rows = this.#sqlite
      .prepare(
        `SELECT id, title, body, subject, anchor, created_at AS createdAt, read_at AS readAt,
           (SELECT title FROM threads WHERE subject LIKE 'thread:%' AND id = substr(subject, 8)) AS threadTitle
         FROM notifications ORDER BY created_at DESC, id LIMIT ?`,
      )
      .all(limit) as LocalNotification[];
    return { items: rows.map(toNotification), unreadCount: this.unreadCount() };
  }

  unreadCount(): number {
    const row = this.#sqlite.prepare("SELECT count(*) AS count FROM notifications WHERE read_at IS NULL").get();
    return row!["count"] as number;
  }

  /** Marks notifications read and tells how many were not. Mentions are left out when a subject is named. */
  markRead(target: ReadTarget): number {
    const now = this.#writeTime();
    if ("subject" in target) return this.#markSubjectRead(target.subject, now);
    const update = "UPDATE notifications SET read_at = ? WHERE read_at IS NULL";
    const { changes } =
      "ids" in target
        ? this.#sqlite
            .prepare(`${update} AND id IN (SELECT value FROM json_each(?))`)
            .run(now, JSON.stringify(target.ids))
        : this.#sqlite.prepare(update).run(now);
    return Number(changes);
  }

  /** Notes that a window shows the subject, which reads its notifications, or no longer does. Tells how many it read. */
  setViewing(subject: string, viewing: boolean): number {
    if (!viewing) {
      this.#viewedUntil.delete(subject);
      return 0;
    }
    this.#viewedUntil.set(subject, this.#now() + VIEWING_PRESENCE_TTL_MS);
    return this.markRead({ subject });
  }

  isViewing(subject: string): boolean {
    const until = this.#viewedUntil.get(subject);
    if (until === undefined) return false;
    if (until > this.#now()) return true;
    this.#viewedUntil.delete(subject);
    return false;
  }

  /** Tells whether the event was still undecided. */
  #decide(eventKey: string, now: string): boolean {
    const { changes } = this.#sqlite
      .prepare("INSERT OR IGNORE INTO notification_events (key, created_at) VALUES (?, ?)")
      .run(eventKey, now);
    return changes === 1;
  }

  #write(
    { tag = null, subject = null, anchor = null, kind = "notification", title, body }: InboxAlert,
    now: string,
    viewing: boolean,
  ) {
    const isMention = kind === OWN_READ_STATE_KIND;
    const row = { title, body, tag, subject, anchor, kind, now, readAt: viewing && !isMention ? now : null };
    // No row has the tag of an alert without one: SQL finds nothing equal to null.
    if (isMention && this.#hasMention(tag)) return;
    const id = this.#rewrite(row, isMention) ?? this.#insert(row);
    if (subject !== null && !isMention) this.#markSubjectRead(subject, now, id);
  }

  #hasMention(tag: string | null): boolean {
    const mention = this.#sqlite.prepare("SELECT 1 FROM notifications WHERE tag = ? AND kind = ?");
    return mention.get(tag, OWN_READ_STATE_KIND) !== undefined;
  }

  /** Gives the first row that had the tag, or null when there is none to rewrite. */
  #rewrite(row: NewRow, readOnesToo: boolean): string | null {
    const rewritten = this.#sqlite
      .prepare(
        `UPDATE notifications
         SET title = :title, body = :body, subject = :subject, anchor = :anchor, kind = :kind, created_at = :now,
           read_at = :readAt
         WHERE tag = :tag ${readOnesToo ? "" : "AND read_at IS NULL"} RETURNING id`,
      )
      .all(row);
    return (rewritten[0]?.["id"] as string | undefined) ?? null;
  }

  #insert(row: NewRow): string {
    const id = randomUUID();
    this.#sqlite
      .prepare(
        `INSERT INTO notifications (id, title, body, tag, subject, anchor, kind, created_at, read_at)
         VALUES (:id, :title, :body, :tag, :subject, :anchor, :kind, :now, :readAt)`,
      )
      .run({ ...row, id });
    return id;
  }

  #markSubjectRead(subject: string, now: string, exceptId = ""): number {
    const { changes } = this.#sqlite
      .prepare("UPDATE notifications SET read_at = ? WHERE subject = ? AND read_at IS NULL AND kind <> ? AND id <> ?")
      .run(now, subject, OWN_READ_STATE_KIND, exceptId);
    return Number(changes);
  }

  /** Later than every write before it, so that alerts of the same millisecond keep their order. */
  #writeTime(): string {
    this.#lastWrite = Math.max(this.#now(), this.#lastWrite + 1);
    return instant(this.#lastWrite);
  }
}

type NewRow = Record<"title" | "body" | "kind" | "now", string> &
  Record<"tag" | "subject" | "anchor" | "readAt", string | null>;

function instant(ms: number): string {
  return new Date(ms).toISOString();
}

const { title, body, subject, anchor, threadTitle } = localNotificationSchema.shape;

/** A row as a window takes it: a text that is too long is cut, since it would cost the person the whole list. */
function toNotification(row: LocalNotification): LocalNotification {
  return {
    ...row,
    title: cutText(row.title, title.maxLength!),
    body: cutText(row.body, body.maxLength!),
    subject: subject.safeParse(row.subject).data ?? null,
    anchor: anchor.safeParse(row.anchor).data ?? null,
    threadTitle: row.threadTitle && cutText(row.threadTitle, threadTitle.unwrap().maxLength!),
  };
}
