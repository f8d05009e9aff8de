/*
 * Keeps the listings of a workspace's folders and flattens the expanded ones into the rows of a
 * tree. A listing request joins a running read or starts one, and the read of the root, whose path
 * is empty, goes on to the expanded folders below it. A count per folder lets only the newest read
 * change the state. While the workspace is waking, a timer asks for the root again until it is
 * stopped.
 */
import { computed, shallowReactive, shallowRef } from "vue";
import type { FileEntry, WorkspaceListing } from "#ipc/workspace.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { TreeRow } from "./tree-keys.ts";

const WAKING_MS = 2_000;

export type RootState = { kind: "idle" | "ok" | "reviving" | "not-materialized" } | { kind: "error"; message: string };

export type TreeNode = FileEntry & TreeRow;

/** Hosts whose workspaces sleep also answer that one is waking. */
type Listing = WorkspaceListing | { status: "reviving" };

type FileListingsOptions = {
  list: (folder: string) => Promise<Listing>;
  expanded: readonly string[];
};

export type FileListings = ReturnType<typeof useFileListings>;

/** The folders of a workspace as far as they were opened, each listed when it is first shown. */
export function useFileListings({ list, expanded: expandedAtFirst }: FileListingsOptions) {
  const listed = shallowReactive(new Map<string, readonly FileEntry[]>());
  const truncated = shallowReactive(new Set<string>());
  const loading = shallowReactive(new Set<string>());
  const expanded = shallowRef<ReadonlySet<string>>(new Set(expandedAtFirst));
  const root = shallowRef<RootState>({ kind: "idle" });
  const running = new Map<string, Promise<void>>();
  // Counts only go up and are not removed when a read ends, so a late reply can't be taken for the
  // newest.
  const generations = new Map<string, number>();
  let waking: ReturnType<typeof setTimeout> | undefined;

  /** Lists a folder, unless it is known; forced, also then. */
  function listFolder(path: string, force = false): Promise<void> {
    // A known listing or a running read is enough for an unforced call. A forced one starts a new
    // read, which outdates the running one.
    if (!force && listed.has(path)) return Promise.resolve();
    const current = running.get(path);
    if (!force && current) return current;
    const mine = (generations.get(path) ?? 0) + 1;
    generations.set(path, mine);
    const listing = read(path, force, () => generations.get(path) === mine);
    running.set(path, listing);
    return listing;
  }

  async function read(path: string, force: boolean, isNewest: () => boolean): Promise<void> {
    loading.add(path);
    try {
      const reply = await list(path);
      if (!isNewest()) return;
      if (reply.status !== "ok") {
        // The status of the root stands for the whole workspace and empties the tree. Another
        // folder loses only its own listing, and with it the rows below.
        if (path === "") await takeRootStatus(reply.status);
        else listed.delete(path);
        return;
      }
      // Setting a new array would recompute the rows even when nothing differs, so the old one
      // stays if the entries are the same.
      if (!isSame(listed.get(path), reply.entries)) listed.set(path, reply.entries);
      if (reply.truncated) truncated.add(path);
      else truncated.delete(path);
      if (path === "") {
        root.value = { kind: "ok" };
        // Awaited inside the root's read, so the root counts as loading until the open folders are
        // listed. The force is passed on, so relisting the root also relists those.
        await listExpanded("", force);
      }
    } catch (error) {
      // Once the root is listed, a failed read leaves the old tree in place. Failures of other
      // folders don't show in the root state.
      if (path === "" && isNewest() && !listed.has("")) {
        root.value = { kind: "error", message: failureMessage(error, "Failed to load directory.") };
      }
    } finally {
      // An outdated read must not remove the promise and the loading mark that now belong to a
      // newer one.
      if (isNewest()) {
        running.delete(path);
        loading.delete(path);
      }
    }
  }

  async function takeRootStatus(status: Exclude<Listing["status"], "ok">): Promise<void> {
    // The expanded paths are kept, so the same folders are listed again once the root answers.
    listed.clear();
    root.value = { kind: status === "reviving" ? "reviving" : "not-materialized" };
    clearTimeout(waking);
    if (status === "reviving") waking = setTimeout(() => listFolder("", true), WAKING_MS);
  }

  /** The open folders that are in view below this one, the outermost first. */
  async function listExpanded(folder: string, force: boolean): Promise<void> {
    // Parents have to come first: a/b counts as in view only after a is listed.
    const folders = [...expanded.value]
      .filter((path) => folder === "" || path.startsWith(`${folder}/`))
      .sort((one, other) => one.split("/").length - other.split("/").length);
    // One after the other, with the check just before each, because it depends on the listings
    // that the earlier rounds brought.
    for (const path of folders) if (isInView(path)) await listFolder(path, force);
  }
  function isInView(path: string): boolean {
    const segments = path.split("/");
    // For a/b/c this looks at the root, a and a/b. Each must be listed, and all but the root
    // expanded; the path itself is not checked.
    return segments.every((_, depth) => {
      const parent = segments.slice(0, depth).join("/");
      return (parent === "" || expanded.value.has(parent)) && listed.has(parent);
    });
  }

  const rows = computed(() => {
    const nodes: TreeNode[] = [];
    const add = (folder: string, depth: number) => {
      // An expanded folder without a listing adds no rows below itself until its read is done.
      for (const entry of listed.get(folder) ?? []) {
        const expandable = entry.kind === "dir";
        const isExpanded = expandable && expanded.value.has(entry.path);
        nodes.push({ ...entry, depth, expandable, expanded: isExpanded });
        if (isExpanded) add(entry.path, depth + 1);
      }
    };
    add("", 0);
    return nodes;
  });

  return {
    listed,
    truncated,
    loading,
    expanded,
    root,
    rows,
    listFolder,
    /** Lists again what is in view, or only these folders. */
    async relist(folders: ReadonlySet<string> | null = null): Promise<void> {
      if (!folders) return listFolder("", true);
      await Promise.all([...folders].map((path) => listFolder(path, true)));
    },
    setExpanded(path: string, open: boolean): void {
      // The ref is shallow, so only a new set is noticed; changing the old one in place would not
      // update the rows.
      const next = new Set(expanded.value);
      if (open) next.add(path);
      else next.delete(path);
      expanded.value = next;
      // Opening lists the folder anew even when it is known, then those below it that are still
      // expanded. Collapsing leaves the deeper paths in the set, so they show again on reopening.
      if (open) void listFolder(path, true).then(() => listExpanded(path, true));
    },
    /** Opens folders to show what lies in the last of them. */
    async expand(folders: readonly string[]): Promise<void> {
      expanded.value = new Set([...expanded.value, ...folders]);
      await listFolder("");
      await listExpanded("", false);
    },
    /** Lets open folders follow one that moved to another path, or went away. */
    moved(from: string, to: string | null): void {
      const next = [...expanded.value].flatMap((path) => {
        // The slash keeps ab from being taken for something inside a. When a moves to x/a, the
        // open folder a/b becomes x/a/b.
        if (path !== from && !path.startsWith(`${from}/`)) return [path];
        return to === null ? [] : [to + path.slice(from.length)];
      });
      expanded.value = new Set(next);
    },
    stop: (): void => clearTimeout(waking),
  };
}

function isSame(before: readonly FileEntry[] | undefined, now: readonly FileEntry[]): boolean {
  return (
    before?.length === now.length &&
    now.every((entry, index) => {
      // Compared by position, so another order counts as a change as well.
      const other = before[index]!;
      return entry.path === other.path && entry.kind === other.kind && entry.size === other.size;
    })
  );
}
