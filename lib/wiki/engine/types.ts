import type { WikiAsset, WikiHistoryItem, WikiPageRow, WikiPageSummary, WikiRead, WikiSpace } from "#ipc/wiki.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import type { WikiLinkScope, WikiPageIdentity } from "../links.ts";
import type { InHierarchy } from "../paths.ts";

/** Who made a change. */
export type WikiActor = {
  userId: string | null;
  name: string;
  email: string;
  source: "human" | "agent";
  threadId?: string;
  runId?: string;
};

/** A commit of the space. Null stands for a space without one. */
export type WikiRevision = string;

export type WikiSpaceValues = Pick<WikiSpace, "owner_kind" | "project_id" | "name" | "slug">;

export type WikiListItem = Omit<WikiPageSummary, keyof InHierarchy>;

export type WikiSaveRequest = {
  scope?: WikiScope | undefined;
  path: string;
  parentPath?: string | undefined;
  operation?: "create" | "update" | undefined;
  markdown: string;
  baseRevision: WikiRevision | null;
  actor: WikiActor;
};
export type WikiRenameRequest = {
  scope?: WikiScope | undefined;
  from: string;
  to: string;
  baseRevision: WikiRevision | null;
  actor: WikiActor;
};
export type WikiRemoveRequest = {
  scope?: WikiScope | undefined;
  path: string;
  replacementPath?: string | undefined;
  baseRevision: WikiRevision | null;
  actor: WikiActor;
};
export type WikiRestoreRequest = {
  scope?: WikiScope | undefined;
  path: string;
  /** The version to bring back. */
  revision: WikiRevision;
  baseRevision: WikiRevision | null;
  actor: WikiActor;
};
export type WikiUploadRequest = {
  scope?: WikiScope | undefined;
  name: string;
  mimeType: string;
  bytes: Uint8Array;
  baseRevision: WikiRevision | null;
  actor: WikiActor;
};

export type WikiChange = {
  /** The head that the caller saw. */
  baseRevision: WikiRevision | null;
  /** What the change builds on: only who touched that since is in its way. Without it, any other change of the space is. */
  builtOn?: readonly string[];
  message: string;
  author: Pick<WikiActor, "name" | "email">;
  proposedMarkdown?: string;
  /** The pages whose index rows the change makes stale; read once `mutate` has ended, since it may add to them. */
  index: "all" | "none" | readonly string[];
  /** The files of the space that `mutate` looks at or writes. */
  files: "all" | readonly string[];
  /** Changes these files in a working folder. */
  mutate: (folder: string) => Promise<void>;
};

export type NewWikiAsset = { path: string; mimeType: string; sizeBytes: number; revision: WikiRevision };

/** Where the engine keeps spaces, pages and images. */
export type WikiStorage = {
  projectName: (projectId: string) => string;
  findSpace: (scope: WikiScope) => WikiSpace | null;
  /** The scope's space, made from these values when there is none. */
  insertSpace: (scope: WikiScope, values: WikiSpaceValues) => WikiSpace;
  head: (space: WikiSpace) => WikiRevision | null;
  /** One change of a space at a time, and only on the head that it was made for. */
  commit: (space: WikiSpace, change: WikiChange) => Promise<WikiRevision>;
  readFile: (space: WikiSpace, revision: WikiRevision, file: string) => Promise<string | null>;
  pageIdentity: (space: WikiSpace, path: string) => Omit<WikiPageIdentity, "path"> | undefined;
  identities: (space: WikiSpace) => WikiPageIdentity[];
  brokenLinkCandidates: (space: WikiSpace) => Pick<WikiPageRow, "path" | "broken_links">[];
  pageRow: (space: WikiSpace, path: string) => WikiPageRow | undefined;
  listPages: (space: WikiSpace) => WikiListItem[];
  /** The pages around one, without reading through all others. */
  family: (space: WikiSpace, path: string) => { ancestors: WikiPageSummary[]; children: WikiPageSummary[] };
  backlinks: (space: WikiSpace, path: string) => { path: string; title: string }[];
  assets: (space: WikiSpace, revision: WikiRevision, paths: readonly string[]) => Promise<WikiRead["assets"]>;
  recordAsset: (space: WikiSpace, asset: NewWikiAsset) => WikiAsset;
  linkScope: (space: WikiSpace) => WikiLinkScope;
  /** The commits that touched a file up to a revision, or up to the one before it, the newest first. */
  history: (space: WikiSpace, upTo: WikiRevision | `${WikiRevision}^`, file: string) => Promise<WikiHistoryItem[]>;
  /** Brings the index up to the head. */
  beforeRead: (space: WikiSpace) => Promise<void>;
};
