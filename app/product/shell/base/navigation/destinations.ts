import type { LocationQuery } from "vue-router";
import { type ThreadBoardState, threadBoardStateSchema } from "#shared/product/thread-vocabulary.ts";

export type ThreadFilters = {
  search?: string | undefined;
  scope?: string | undefined;
  archived?: true | undefined;
  state?: ThreadBoardState | undefined;
  project?: string | undefined;
  starred?: true | undefined;
  date?: string | undefined;
  view?: "kanban" | undefined;
};

/** A place that the window can show. */
export type Destination =
  | { kind: "threads"; filters?: ThreadFilters }
  /** `find` are words to find in the thread, from the anchor on. */
  | { kind: "thread"; threadId: string; anchor?: string; find?: string | undefined }
  /** `folder` is the selection of one that the person opened outside of the window, to become a project. */
  | { kind: "new-thread"; projectId: string | null; prompt?: string; folder?: string }
  | { kind: "settings"; section: string }
  | { kind: "feature"; id: string };

/** The features that have a page in this window. Any other is one of the cloud app only. */
export const LOCAL_FEATURES: readonly string[] = [
  "tarn",
  "skills",
  "automations",
  "notifications",
  "wiki",
  "forum",
  "templates",
  "artifacts",
  "todos",
];

/** The path of a destination in the address's hash, without the leading `#`. */
export function destinationPath(destination: Destination): string {
  switch (destination.kind) {
    case "threads": {
      const { search, scope, archived, state, project, starred, date, view } = destination.filters ?? {};
      return withQuery("/threads", [
        ["search", search],
        ["scope", scope],
        ["archived", archived && "1"],
        ["state", state],
        ["project", project],
        ["starred", starred && "1"],
        ["date", date],
        ["view", view],
      ]);
    }
    case "thread":
      return (
        withQuery(`/thread/${encodeURIComponent(destination.threadId)}`, [["find", destination.find]]) +
        (destination.anchor ? `#${destination.anchor}` : "")
      );
    case "new-thread":
      return withQuery("/new", [
        ["project", destination.projectId],
        ["prompt", destination.prompt],
        ["folder", destination.folder],
      ]);
    case "settings":
      return `/settings/${encodeURIComponent(destination.section)}`;
    case "feature":
      return `${LOCAL_FEATURES.includes(destination.id) ? "" : "/feature"}/${encodeURIComponent(destination.id)}`;
  }
}

/** The destination that a route shows, or null when it is none. */
export function parseDestination(path: string, query: LocationQuery): Destination | null {
  const segments = path.split("/").filter(Boolean).map(decoded);
  const [place, id] = segments;
  if (!place || segments.length > 2 || segments.includes(null)) return null;

  if (!id) {
    if (place === "threads") return threadsDestination(query);
    if (place === "new") {
      const prompt = textOf(query, "prompt");
      const folder = textOf(query, "folder");
      return {
        kind: "new-thread",
        projectId: textOf(query, "project") ?? null,
        ...(prompt && { prompt }),
        ...(folder && { folder }),
      };
    }
    return LOCAL_FEATURES.includes(place) ? { kind: "feature", id: place } : null;
  }
  switch (place) {
    case "thread":
      return { kind: "thread", threadId: id };
    case "settings":
      return { kind: "settings", section: id };
    case "forum":
      return { kind: "feature", id: "forum" };
    case "feature":
      return { kind: "feature", id };
    default:
      return null;
  }
}

function threadsDestination(query: LocationQuery): Destination {
  const filters: ThreadFilters = {
    search: textOf(query, "search"),
    scope: textOf(query, "scope"),
    archived: query["archived"] === "1" || undefined,
    state: threadBoardStateSchema.safeParse(query["state"]).data,
    project: textOf(query, "project"),
    starred: query["starred"] === "1" || undefined,
    date: textOf(query, "date"),
    view: query["view"] === "kanban" ? "kanban" : undefined,
  };
  const set = Object.entries(filters).filter(([, value]) => value !== undefined);
  return { kind: "threads", ...(set.length > 0 && { filters: Object.fromEntries(set) }) };
}

/** A key of a route's query that carries a text. */
export function textOf(query: LocationQuery, key: string): string | undefined {
  const value = query[key];
  return typeof value === "string" && value ? value : undefined;
}

/** A percent-encoded text as it reads, or null when it is malformed. */
export function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

function withQuery(path: string, values: [key: string, value: string | null | undefined][]): string {
  const query = new URLSearchParams(values.filter((entry): entry is [string, string] => Boolean(entry[1])));
  return query.size > 0 ? `${path}?${query}` : path;
}
