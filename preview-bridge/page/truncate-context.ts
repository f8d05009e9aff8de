/** Cuts a text so that its reader sees that it was cut. */
export function truncateContext(value: unknown, max: number): string {
  const text = String(value ?? "");
  return text.length > max ? `${text.slice(0, max)}\n… [truncated]` : text;
}
