/** A Markdown link to a thread. Agents write titles, and what stands in one must not end the link or lead elsewhere. */
export function threadLink(title: string, threadId: string): string {
  return `[${title.replace(/[\\[\]]/g, "\\$&")}](${threadPath(threadId)})`;
}

export function threadPath(threadId: string): string {
  return `/app/thread/${threadId}`;
}
