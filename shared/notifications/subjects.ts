const UUID = "[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}";
export const THREAD_SUBJECT_PATTERN = new RegExp(`^thread:(${UUID})$`, "i");
export const FORUM_TOPIC_SUBJECT_PATTERN = new RegExp(`^topic:(${UUID})$`, "i");

/** What a notification about a thread is about. */
export function threadSubject(threadId: string): string {
  return `thread:${threadId}`;
}

/** What a notification about a forum topic is about. */
export function forumTopicSubject(topicId: string): string {
  return `topic:${topicId}`;
}

/** The thread that a subject names, or null when it names none. */
export function threadIdOfSubject(subject: string | null | undefined): string | null {
  return THREAD_SUBJECT_PATTERN.exec(subject ?? "")?.[1] ?? null;
}

/** The forum topic that a subject names, or null when it names none. */
export function topicIdOfSubject(subject: string | null | undefined): string | null {
  return FORUM_TOPIC_SUBJECT_PATTERN.exec(subject ?? "")?.[1] ?? null;
}
