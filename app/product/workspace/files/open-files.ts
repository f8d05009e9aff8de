import { computed, readonly, ref, shallowReactive, shallowRef } from "vue";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { FileLocation } from "./file-browser-commands.ts";
import { useFileSaving } from "./file-saving.ts";
import { type FileState, fileStateOf } from "./file-state.ts";
import type { FilesService } from "./files-service.ts";
import { isModified, type OpenFile } from "./open-file.ts";
import { editorText } from "./text-form.ts";
import type { UnsavedTexts } from "./unsaved-texts.ts";

const WAKING_MS = 2_000;

/** A place to show once its file is in the editor. */
export type PendingReveal = { path: string; line: number; endLine: number; column: number };

type OpenFilesOptions = {
  threadId: string;
  service: FilesService;
  unsaved: Pick<UnsavedTexts, "read" | "write">;
  /** The view is on screen. */
  isActive: () => boolean;
  onSaved: (path: string) => void;
};

export type OpenFiles = ReturnType<typeof useOpenFiles>;

/** The files that the person has open, with what they changed in them. */
export function useOpenFiles({ threadId, service, unsaved, isActive, onSaved }: OpenFilesOptions) {
  const files = shallowReactive<OpenFile[]>([]);
  const activePath = ref<string | null>(null);
  const state = shallowRef<FileState>({ kind: "idle" });
  const pendingReveal = shallowRef<PendingReveal | null>(null);
  /** Grows with every file that is opened, also when it was open. */
  const openGeneration = ref(0);
  let refreshGeneration = 0;
  let waking: ReturnType<typeof setTimeout> | undefined;

  const find = (path: string | null) => files.find((file) => file.path === path);
  const active = computed(() => find(activePath.value) ?? null);

  /** Replaces a file, so that all who show it notice. */
  function update(path: string, change: Partial<OpenFile>): void {
    const index = files.findIndex((file) => file.path === path);
    const file = files[index];
    if (!file) return;
    const next = { ...file, ...change };
    files[index] = next;
    const { buffer: text, version } = next;
    unsaved.write(threadId, next.path, isModified(next) ? { text, version } : null);
  }

  const { conflict, saving, save, takeRemote } = useFileSaving({ threadId, service, find, update, onSaved });

  function activate(path: string): void {
    activePath.value = path;
    const file = find(path)!;
    const { savedContent: content, size, ext, version } = file;
    state.value = { kind: "text", path, content, size, ext, version };
  }

  /** Opens a file as it is now, at a place if one is given. */
  async function open(path: string, { line = 0, endLine = line, column = 1 }: FileLocation = {}): Promise<void> {
    const mine = ++openGeneration.value;
    clearTimeout(waking);
    const place = line >= 1 ? { path, line, endLine: Math.max(line, endLine), column: Math.max(1, column) } : null;
    if (find(path)) {
      pendingReveal.value = null;
      activate(path);
      // The place is one in the text that the file has now. Another reading may overtake this one.
      let isRead = false;
      while (!isRead && mine === openGeneration.value) isRead = await refresh();
      if (mine === openGeneration.value) pendingReveal.value = place;
      return;
    }

    pendingReveal.value = place;
    // What is not on the screen can't be saved by mistake, and its tab leads back to it.
    activePath.value = null;
    state.value = { kind: "loading", path };
    try {
      const reply = await service.readFile(threadId, path);
      if (mine !== openGeneration.value) return;
      const kept = unsaved.read(threadId, path);
      state.value = fileStateOf(path, reply);
      if (reply.kind === "text") {
        const savedContent = editorText(reply.content);
        const { content: original, size, ext, version } = reply;
        files.push({ path, savedContent, original, size, ext, buffer: savedContent, version });
        // Written upon an older version, the text still asks before it replaces this one.
        if (kept) update(path, { buffer: kept.text, version: kept.version });
        activate(path);
      } else if (kept) {
        // The file is gone, and with it all but this text.
        files.push({
          path,
          buffer: kept.text,
          savedContent: "",
          original: "",
          size: 0,
          ext: "",
          version: kept.version,
        });
        activate(path);
      }
      if (reply.kind === "reviving" && isActive()) {
        waking = setTimeout(
          () => isActive() && mine === openGeneration.value && open(path, { line, endLine, column }),
          WAKING_MS,
        );
      }
    } catch (error) {
      if (mine !== openGeneration.value) return;
      state.value = { kind: "error", path, message: failureMessage(error, "Failed to read file.") };
    }
  }

  /** Reads again what stands in the place of a text: a picture, or why there is nothing to show. */
  async function refreshOther(): Promise<void> {
    const shown = state.value;
    if (shown.kind === "idle" || shown.kind === "loading" || shown.kind === "reviving") return;
    const reply = await service.readFile(threadId, shown.path).catch(() => null);
    if (!reply || state.value !== shown) return;
    if (reply.kind === "text") await open(shown.path);
    else state.value = fileStateOf(shown.path, reply);
  }

  /** Reads what is shown again, unless the person has changed it. True while nothing newer did. */
  async function refresh(): Promise<boolean> {
    const mine = ++refreshGeneration;
    const isCurrent = () => mine === refreshGeneration;
    const path = activePath.value;
    const before = find(path);
    if (!path || !before) await refreshOther();
    if (!path || !before || isModified(before)) return isCurrent();
    try {
      const reply = await service.readFile(threadId, path);
      const file = find(path);
      if (!isCurrent() || !file || isModified(file)) return isCurrent();
      if (reply.kind === "text") {
        if (reply.version === file.version && state.value.kind === "text") return true;
        const { content: original, size, ext, version } = reply;
        const text = editorText(original);
        update(path, { buffer: text, savedContent: text, original, size, ext, version });
        if (path === activePath.value) activate(path);
      } else if (path === activePath.value) state.value = fileStateOf(path, reply);
    } catch {
      // What is shown stays, and the next change reads again.
    }
    return isCurrent();
  }

  /** Closes a tab. Its unsaved text goes with it: ask before. */
  function close(path: string): void {
    const index = files.findIndex((file) => file.path === path);
    if (index < 0) return;
    files.splice(index, 1);
    unsaved.write(threadId, path, null);
    if (conflict.value?.path === path) conflict.value = null;
    if (activePath.value !== path) return;
    const next = files[index] ?? files.at(-1);
    if (next) activate(next.path);
    else {
      activePath.value = null;
      state.value = { kind: "idle" };
    }
  }

  /** Lets the tabs follow what was renamed. */
  function rename(from: string, to: string): void {
    for (const file of [...files]) {
      if (file.path !== from && !file.path.startsWith(`${from}/`)) continue;
      const path = to + file.path.slice(from.length);
      unsaved.write(threadId, file.path, null);
      files[files.indexOf(file)] = { ...file, path };
      update(path, {});
      if (activePath.value === file.path) activate(path);
    }
  }

  return {
    files,
    activePath,
    active,
    state,
    openGeneration: readonly(openGeneration),
    pendingReveal,
    conflict,
    saving,
    open,
    save,
    refresh,
    close,
    rename,
    takeRemote,
    edit: (path: string, buffer: string): void => update(path, { buffer }),
    /** Closes the tabs of what was deleted. Text that was never saved stays open. */
    deleted(path: string): void {
      for (const file of [...files]) {
        if ((file.path === path || file.path.startsWith(`${path}/`)) && !isModified(file)) close(file.path);
      }
    },
    stop: (): void => clearTimeout(waking),
  };
}
