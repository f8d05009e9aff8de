/** How long ago something was, in whole units; empty for what is no time. */
export function formatRelativeTime(time: Date | string | number | null | undefined, now = Date.now()): string {
  if (time === null || time === undefined || time === "") return "";
  const seconds = Math.max(0, Math.floor((now - new Date(time).getTime()) / 1_000));
  if (Number.isNaN(seconds)) return "";
  if (seconds < 60) return "just now";
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}
