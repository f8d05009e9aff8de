/*
 * Saves one open file at a time through the service and keeps its record in step through find and
 * update. Each write names the version that the text was based on. The reply then updates the
 * record, leaves a conflict for the person to decide, or ends in a toast. A conflict is settled by
 * calling save again with the remote version, or by takeRemote. The saving flag is shared by all
 * paths, so a save asked for while another runs is dropped, not queued.
 */
import { ref, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { FilesService } from "./files-service.ts";
import { isModified, type OpenFile } from "./open-file.ts";
import { editorText, fileText } from "./text-form.ts";

/** A file changed since it was read, and was left alone. */
export type SaveConflict = {
  path: string;
  localContent: string;
  remoteContent: string;
  remoteVersion: string;
  remoteSize: number;
};

type FileSavingOptions = {
  threadId: string;
  service: FilesService;
  find: (path: string) => OpenFile | undefined;
  update: (path: string, change: Partial<OpenFile>) => void;
  onSaved: (path: string) => void;
};

/** Writes what the person changed in open files, and asks where somebody else changed them as well. */
export function useFileSaving({ threadId, service, find, update, onSaved }: FileSavingOptions) {
  const conflict = shallowRef<SaveConflict | null>(null);
  const saving = ref(false);

  async function save(path: string, expectedVersion?: string): Promise<void> {
    const file = find(path);
    // A version that is passed in forces the write even where the buffer equals the saved text, so
    // settling a conflict or creating a file again needs no further edit.
    if (!file || saving.value || (!isModified(file) && expectedVersion === undefined)) return;
    saving.value = true;
    // Taken before the wait, so what is typed during the write doesn't count as saved: with "two"
    // sent and "three" typed, savedContent becomes "two" and the file stays modified.
    const { buffer } = file;
    const content = fileText(buffer, file.original);
    try {
      const request = { filePath: path, content, expectedVersion: expectedVersion ?? file.version };
      const reply = await service.writeFile(threadId, request);
      if (reply.kind === "ok") {
        const { size, version } = reply;
        update(path, { savedContent: buffer, original: content, size, version });
        if (conflict.value?.path === path) conflict.value = null;
        toast.success(`Saved ${path}`);
        onSaved(path);
      } else if (reply.kind === "conflict") {
        const { content: remoteContent, version: remoteVersion, size: remoteSize } = reply;
        // The record keeps its old version, so a plain save meets a conflict again while the file
        // stays as it is.
        conflict.value = { path, localContent: buffer, remoteContent, remoteVersion, remoteSize };
      } else if (reply.kind === "not-found") {
        const action = { label: "Create it again", onClick: () => void recreate(path) };
        toast.error(`File not found: ${path}`, { action });
      } else {
        toast.error(`File too large to save (${reply.size}B exceeds ${reply.limit}B limit).`);
      }
    } catch (error) {
      toast.error(failureMessage(error, "Save failed."));
    } finally {
      saving.value = false;
    }
  }

  /** Writes the text of a file that was deleted meanwhile into a new one. */
  async function recreate(path: string): Promise<void> {
    try {
      const created = await service.entryOperation(threadId, { action: "create-file", path });
      // Read only for the version of the new file, which the forced save has to match.
      const reply = created.kind === "ok" ? await service.readFile(threadId, path) : null;
      if (reply?.kind === "text") await save(path, reply.version);
      else toast.error(created.kind === "exists" ? `${path} already exists.` : "The parent folder no longer exists.");
    } catch (error) {
      toast.error(failureMessage(error, "Save failed."));
    }
  }

  /** Takes what the file holds in place of the person's text, which the editor can bring back. */
  function takeRemote({ path, remoteContent: original, remoteVersion: version, remoteSize: size }: SaveConflict): void {
    const text = editorText(original);
    update(path, { buffer: text, savedContent: text, original, version, size });
    conflict.value = null;
  }

  return { conflict, saving, save, takeRemote };
}
