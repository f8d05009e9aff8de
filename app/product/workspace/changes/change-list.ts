import { useDocumentVisibility } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, shallowReactive, shallowRef, watch } from "vue";
import { WORKSPACE_TEXT_FILE_LIMIT } from "#shared/workspace/file-limits.ts";
import { keepSame } from "../../shell/base/keep-same.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { WorkspaceActivity } from "../workspace-activity.ts";
import type { Differ } from "./differ.ts";
import { followChanges } from "./follow-changes.ts";
import { compareTreePaths } from "./model/changed-file-rows.ts";
import { type DiffFileEntry, type FileContents, type LiveChange, placeholderEntry } from "./model/diff-file-entry.ts";

type CallOptions = { signal?: AbortSignal | undefined };

/** The changed files, in the order in which they were found. */
type ReadyList = {
  status: "ok";
  files: readonly (LiveChange & { size?: number | undefined })[];
  counts: { total: number };
  truncated: boolean;
  leftOut?: readonly string[] | undefined;
  revision?: string | undefined;
};

export type ChangesService = {
  /** With `unless` it answers "unchanged" while the list of that revision still holds. */
  list(
    threadId: string,
    options?: CallOptions & { unless?: string | undefined },
  ): Promise<ReadyList | { status: "not-materialized" | "unchanged" }>;
  diffFile(threadId: string, file: { path: string }, options?: CallOptions): Promise<FileContents>;
};

export type ChangeListState =
  | { state: "loading" }
  | { state: "ready"; list: ReadyList }
  | { state: "not-ready"; reason: "not-materialized" }
  | { state: "error"; message: string };

export type ContentState =
  { state: "loading" } | { state: "done"; contents: FileContents } | { state: "error"; message: string };

/** How many files are read at a time. */
const READERS = 4;
/** As much text is read ahead of the person, in bytes of the files. */
const READ_AHEAD = 48 * 1_024 * 1_024;
const SHOW_MS = 40;

type ChangeListOptions = {
  service: ChangesService;
  threadId: string;
  differ: Differ;
  ignoreWhitespace: Readonly<Ref<boolean>>;
  activity: Pick<WorkspaceActivity, "version" | "changedAt" | "isWorking">;
  /** Nobody sees the changes: what happens meanwhile is read afterwards. */
  active: Readonly<Ref<boolean>>;
};

export type ChangeList = ReturnType<typeof useChangeList>;

/** A commit whose files are shown, and the folder of its repository. */
export type ShownCommit = { sha: string; dir: string };

/**
 * What a thread changed, followed while its agents go on. What is shown stays until what is new has been read, so that
 * nothing moves under the reader.
 */
export function useChangeList(options: ChangeListOptions) {
  const { service, threadId, differ, ignoreWhitespace, activity, active } = options;
  const list = shallowRef<ChangeListState>({ state: "loading" });
  /** Why what is shown could not be brought up to date. */
  const refreshError = shallowRef<string | null>(null);
  const contents = shallowReactive(new Map<string, ContentState>());
  const entries = shallowReactive(new Map<string, DiffFileEntry>());
  /** For which list each file was last read, and what was known of it then. */
  const readFor = new Map<string, { generation: number; version: number; look: string }>();
  const contentGeneration = shallowRef(0);

  let request = 0;
  /** What the list was when it was last looked at; empty when that has to be read again. */
  let revision = "";
  let listReading = new AbortController();
  let contentReading = new AbortController();
  let wanted: string[] = [];
  let readers = 0;
  let readsAhead = false;
  const compared = new Map<string, { contents: FileContents; entry: DiffFileEntry | null }>();
  let showing: ReturnType<typeof setTimeout> | undefined;

  const ready = computed(() => (list.value.state === "ready" ? list.value.list : null));
  const sorted = computed(() => ready.value?.files.toSorted((a, b) => compareTreePaths(a.path, b.path)) ?? []);
  const listed = computed(() => new Map(sorted.value.map((file) => [file.path, file])));

  function renewContents(): void {
    contentReading.abort();
    contentReading = new AbortController();
    contentGeneration.value++;
    wanted = [];
    for (const [path, { state }] of contents) {
      if (state !== "done" || !listed.value.has(path)) forget(path);
    }
    if (readsAhead) readAhead();
  }
  const isCurrent = (path: string) => readFor.get(path)?.generation === contentGeneration.value;
  const lookOf = ({ status, size }: { status: string; size?: number | undefined }) => `${status} ${size}`;
  function forget(path: string): void {
    contents.delete(path);
    entries.delete(path);
    readFor.delete(path);
  }

  /** A look only reads again what may have changed since the last one. */
  async function refresh(isLook = false): Promise<void> {
    const mine = ++request;
    listReading.abort();
    listReading = new AbortController();
    if (!ready.value) list.value = { state: "loading" };
    try {
      const { signal } = listReading;
      const reply = await service.list(threadId, isLook ? { signal, unless: revision } : { signal });
      if (mine !== request || reply.status === "unchanged") return;
      revision = reply.status === "ok" ? (reply.revision ?? revision) : "";
      list.value =
        reply.status === "ok" ? { state: "ready", list: reply } : { state: "not-ready", reason: reply.status };
    } catch (error) {
      if (mine !== request) return;
      revision = "";
      const message = failureMessage(error, "Could not load the changes.");
      if (ready.value) refreshError.value = message;
      else list.value = { state: "error", message };
      return;
    }
    refreshError.value = null;
    renewContents();
  }

  /** Reads the list again, and gives the files that it did not show before. */
  async function findNew(): Promise<string[]> {
    const before = ready.value && new Set(ready.value.files.map(({ path }) => path));
    await follower.refresh();
    return before ? sorted.value.flatMap(({ path }) => (before.has(path) ? [] : [path])) : [];
  }

  /** Reads a file of the list, before those that nobody waits for. */
  function load(path: string): void {
    if (!listed.value.has(path) || isCurrent(path)) return;
    wanted = [path, ...wanted.filter((other) => other !== path)];
    read();
  }
  /** Reads all files from now on, as far as they fit: for the counts of lines, and for a search. */
  function loadAll(): void {
    readsAhead = true;
    readAhead();
  }
  function readAhead(): void {
    let size = 0;
    const known = new Set(wanted);
    for (const file of sorted.value) {
      // Of a larger file no text comes.
      if (file.size && file.size <= WORKSPACE_TEXT_FILE_LIMIT) size += 2 * file.size;
      if (size > READ_AHEAD) break;
      const last = readFor.get(file.path);
      const isSettled = last?.look === lookOf(file) && activity.changedAt(file.path) <= last.version;
      if (!isSettled && !known.has(file.path)) wanted.push(file.path);
    }
    read();
  }

  function read(): void {
    while (readers < READERS) {
      const path = wanted.shift();
      if (path === undefined) return;
      const file = listed.value.get(path);
      if (!file || isCurrent(path)) continue;
      const [generation, version] = [contentGeneration.value, activity.version.value];
      const reading = { generation, version, look: lookOf(file) };
      readFor.set(path, reading);
      const { signal } = contentReading;
      readers++;
      void readFile(path, signal).finally(() => {
        if (signal.aborted && readFor.get(path) === reading) readFor.delete(path);
        readers--;
        read();
      });
    }
  }

  async function readFile(path: string, signal: AbortSignal): Promise<void> {
    if (!contents.has(path)) contents.set(path, { state: "loading" });
    try {
      const reply = await service.diffFile(threadId, { path }, { signal });
      if (signal.aborted) return;
      const next: FileContents =
        reply.kind === "text"
          ? { kind: "text", oldContent: reply.oldContent, newContent: reply.newContent }
          : { kind: reply.kind };
      const known = contents.get(path);
      if (known?.state === "done" && isSame(known.contents, next) && entries.has(path)) return;
      await compare(path, next, () => signal.aborted);
    } catch (error) {
      if (signal.aborted) return;
      contents.set(path, { state: "error", message: failureMessage(error, "Could not load this file.") });
      entries.delete(path);
    }
  }

  /** Contents and diff change at once: one without the other would show a wrong file. */
  async function compare(path: string, next: FileContents, isOver: () => boolean): Promise<void> {
    const change = listed.value.get(path);
    if (!change) return;
    const without = ignoreWhitespace.value;
    const entry = await differ(change, next, { ignoreWhitespace: without });
    if (isOver() || without !== ignoreWhitespace.value) return;
    compared.set(path, { contents: next, entry });
    showing ??= setTimeout(showCompared, SHOW_MS);
  }
  /** Many files come in one after the other, and each draws the whole list anew. */
  function showCompared(): void {
    showing = undefined;
    for (const [path, { contents: next, entry }] of compared) {
      if (!listed.value.has(path)) continue;
      contents.set(path, { state: "done", contents: next });
      if (entry) entries.set(path, entry);
      else entries.delete(path);
    }
    compared.clear();
  }
  watch(ignoreWhitespace, () => {
    for (const [path, content] of contents) {
      // A new list in between takes nothing of it back: only new contents do.
      if (content.state === "done") void compare(path, content.contents, () => contents.get(path) !== content);
    }
  });

  const visibility = useDocumentVisibility();
  const watched = computed(() => active.value && visibility.value === "visible");
  const follower = followChanges({ refresh, version: activity.version, watched, isWorking: activity.isWorking });

  onScopeDispose(() => {
    follower.stop();
    clearTimeout(showing);
    request++;
    listReading.abort();
    contentReading.abort();
  });

  /** The files as they are drawn: with their diff once it is there. */
  const files = computed(() => sorted.value.map((file) => entries.get(file.path) ?? placeholderEntry(file)));

  return {
    list,
    refreshError,
    contents,
    contentGeneration,
    files,
    /** None until all files are read: a part of them would pass for the whole. */
    lines: computed((before?: { additions: number; deletions: number }) => {
      const isWhole = sorted.value.every(({ path }) => contents.get(path)?.state === "done");
      const counted = isWhole ? files.value : [];
      return keepSame(before, {
        additions: counted.reduce((sum, { additions }) => sum + additions, 0),
        deletions: counted.reduce((sum, { deletions }) => sum + deletions, 0),
      });
    }),
    refresh: follower.refresh,
    findNew,
    load,
    loadAll,
  };
}

function isSame(one: FileContents, other: FileContents): boolean {
  if (one.kind !== "text" || other.kind !== "text") return one.kind === other.kind;
  return one.oldContent === other.oldContent && one.newContent === other.newContent;
}
