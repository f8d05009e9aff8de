/**
 * Names the person in a forum answer: the controller knows them as an author without a name. What people wrote stays as
 * it is, even where it looks like an author.
 */
export function withViewerNames(value: unknown, viewerName: string): unknown {
  if (Array.isArray(value)) return value.map((item) => withViewerNames(item, viewerName));
  if (typeof value !== "object" || value === null) return value;
  const fields = Object.entries(value).map(([name, field]) => [
    name,
    name === "body" || name === "title" ? field : withViewerNames(field, viewerName),
  ]);
  const record = Object.fromEntries(fields);
  const isPerson = typeof record.userId === "string" && Object.hasOwn(record, "botSlug");
  return isPerson ? { ...record, name: viewerName } : record;
}
