/** The address of a forum topic, as posts and agents write it. */
export function forumTopicLink(topicId: string): string {
  return `/app/forum/${topicId}`;
}

/** The same for one of its posts. */
export function forumPostLink(topicId: string, postId: string): string {
  return `${forumTopicLink(topicId)}#${forumPostAnchor(postId)}`;
}

export function forumPostAnchor(postId: string): string {
  return `post-${postId}`;
}
