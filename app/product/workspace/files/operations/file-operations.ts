/*
 * Carries out what the person changes in the workspace and holds the state of the dialogs for it.
 * A request first stands in naming or deleting; submitName or confirmDelete sends it, reports a
 * success through onChanged and clears it. A request that is refused or fails is left standing, so
 * it can be sent again. Naming and deleting share the busy flag, while uploads have their own and
 * can run beside them.
 */
import { ref, shallowRef } from "vue";
import type {
  FileEntry,
  WorkspaceEntryInput,
  WorkspaceEntryResult,
  WorkspaceUploadInput,
  WorkspaceUploadResult,
} from "#ipc/workspace.ts";
import { toast } from "#kit/toast.ts";
import { MAX_WORKSPACE_UPLOAD_BYTES } from "#shared/workspace/file-limits.ts";
import { base64Of } from "../../../shell/base/base64.ts";
import { counted } from "../../../shell/base/figure-texts.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import { parentFolder } from "../tree/folders-to-relist.ts";
import { joinPath, nameFault } from "./entry-name.ts";

type Entry = Pick<FileEntry, "path" | "name" | "kind">;

/** What the person changed in the workspace. */
export type FileChange =
  | { action: "create-file" | "create-folder"; path: string }
  | { action: "rename"; path: string; destination: string; kind: Entry["kind"] }
  | { action: "delete"; path: string; kind: Entry["kind"] }
  | { action: "upload"; paths: readonly string[] };

/**
 * What a name is asked for. A new entry needs the folder it goes into; a rename needs the entry,
 * whose folder stays the same.
 */
export type NameRequest =
  { action: "create-file" | "create-folder"; folder: string } | { action: "rename"; entry: Entry };

type FileOperationsOptions = {
  threadId: string;
  files: {
    entryOperation(threadId: string, request: WorkspaceEntryInput): Promise<WorkspaceEntryResult>;
    uploadFile(threadId: string, request: WorkspaceUploadInput): Promise<WorkspaceUploadResult>;
  };
  /**
   * Called only after the host has agreed, and for uploads once with all the paths that went
   * through.
   */
  onChanged: (change: FileChange) => void;
};

const WAKING = "Workspace is waking. Try again in a moment.";
/**
 * The figure is written out here and doesn't follow MAX_WORKSPACE_UPLOAD_BYTES, so a change of
 * that limit has to be made here, too.
 */
const tooLarge = (name: string) => `${name} is over the 10 MB upload limit.`;

/** Creates, renames, deletes and uploads files for the person. */
export function useFileOperations({ threadId, files, onChanged }: FileOperationsOptions) {
  const naming = shallowRef<NameRequest | null>(null);
  const name = ref("");
  const fault = ref("");
  const deleting = shallowRef<Entry | null>(null);
  const busy = ref(false);
  const uploading = ref(false);

  // A rename starts from the present name, anything new from an empty one, and the fault of an
  // earlier request is cleared.
  function ask(request: NameRequest): void {
    naming.value = request;
    name.value = request.action === "rename" ? request.entry.name : "";
    fault.value = "";
  }

  /** Shows what a refusal says; what the person can mend in the dialog stands there. */
  function refuse(reply: Exclude<WorkspaceEntryResult, { kind: "ok" }>, texts: { exists: string; notFound: string }) {
    if (reply.kind === "reviving") toast.info(WAKING);
    else if ("message" in reply) toast.error(reply.message);
    else return reply.kind === "exists" ? texts.exists : texts.notFound;
    // The toast has said it all, so there is no fault left for the caller to show.
    return "";
  }

  async function submitName(): Promise<void> {
    const request = naming.value;
    if (!request || busy.value) return;
    // The trimmed name is the one that is checked and sent, so " a.ts " becomes a.ts.
    const wanted = name.value.trim();
    fault.value = nameFault(wanted) ?? "";
    if (fault.value) return;
    const from = request.action === "rename" ? request.entry.path : null;
    // A rename stays in its folder: src/a.ts with the wanted name b.ts gives src/b.ts.
    const path = joinPath(from === null ? (request as { folder: string }).folder : parentFolder(from), wanted);
    // The name is the same as before, so the dialog is done without asking the host. For a new
    // entry from is null and this never holds.
    if (path === from) {
      naming.value = null;
      return;
    }
    busy.value = true;
    try {
      const reply = await files.entryOperation(
        threadId,
        request.action === "rename"
          ? { action: "rename", path: request.entry.path, destination: path }
          : { action: request.action, path },
      );
      if (reply.kind !== "ok") {
        const texts = { exists: `${path} already exists.`, notFound: "The parent folder no longer exists." };
        fault.value = refuse(reply, texts);
        // Leaves naming as it is, so the name can be corrected, and still passes through finally,
        // which frees busy.
        return;
      }
      onChanged(
        request.action === "rename"
          ? { action: "rename", path: request.entry.path, destination: path, kind: request.entry.kind }
          : { action: request.action, path },
      );
      naming.value = null;
      toast.success(request.action === "rename" ? `Renamed to ${wanted}` : `Created ${wanted}`);
    } catch (error) {
      toast.error(failureMessage(error, "Workspace operation failed."));
    } finally {
      busy.value = false;
    }
  }

  async function confirmDelete(): Promise<void> {
    const entry = deleting.value;
    if (!entry || busy.value) return;
    busy.value = true;
    try {
      const reply = await files.entryOperation(threadId, { action: "delete", path: entry.path });
      if (reply.kind === "ok") {
        onChanged({ action: "delete", path: entry.path, kind: entry.kind });
        deleting.value = null;
        toast.success(`Deleted ${entry.name}`);
      } else if (reply.kind === "not-found") toast.info("That entry has already been removed.");
      else {
        // An entry that is not found was dealt with above, so its text is never needed. An empty
        // result means that refuse has shown a toast already.
        const fault = refuse(reply, { exists: "The entry could not be deleted.", notFound: "" });
        if (fault) toast.error(fault);
      }
    } catch (error) {
      toast.error(failureMessage(error, "Delete failed."));
    } finally {
      busy.value = false;
    }
  }

  /** Uploads one file after the other; true goes on with the next. */
  async function uploadOne(file: File, folder: string, uploaded: string[]): Promise<boolean> {
    // Name and size are checked first, so a file that fails here is neither encoded nor sent.
    const wrong = nameFault(file.name);
    if (wrong) toast.error(`${file.name}: ${wrong}`);
    else if (file.size > MAX_WORKSPACE_UPLOAD_BYTES) toast.error(tooLarge(file.name));
    else {
      const path = joinPath(folder, file.name);
      const reply = await files.uploadFile(threadId, { filePath: path, base64: await base64Of(file) });
      // The array belongs to upload. Filling it here keeps the paths even when a later file
      // throws.
      if (reply.kind === "ok") uploaded.push(path);
      else if (reply.kind === "exists") toast.error(`${path} already exists.`);
      else if (reply.kind === "too-large") toast.error(tooLarge(file.name));
      else if (reply.kind === "reviving") toast.info("Workspace is waking. Try the upload again in a moment.");
      else toast.error("message" in reply ? reply.message : `Folder not found for ${file.name}.`);
      // Only a waking workspace ends the run; after any other refusal the next file is still
      // tried.
      return reply.kind !== "reviving";
    }
    return true;
  }

  async function upload(chosen: readonly File[], folder: string): Promise<void> {
    // A second upload during the first is dropped, not queued.
    if (chosen.length === 0 || uploading.value) return;
    uploading.value = true;
    const uploaded: string[] = [];
    try {
      // The try stands around the whole loop, so an exception ends it. If the second of three
      // files throws, the first is still reported below and the third is never sent.
      for (const file of chosen) if (!(await uploadOne(file, folder, uploaded))) break;
    } catch (error) {
      toast.error(failureMessage(error, "Upload failed."));
    } finally {
      uploading.value = false;
    }
    // Also after a failure: what was uploaded before it is there.
    if (uploaded.length === 0) return;
    onChanged({ action: "upload", paths: uploaded });
    toast.success(`Uploaded ${counted(uploaded.length, "file")}`);
  }

  return {
    naming,
    name,
    fault,
    deleting,
    busy,
    uploading,
    openCreateFile: (folder: string): void => ask({ action: "create-file", folder }),
    openCreateFolder: (folder: string): void => ask({ action: "create-folder", folder }),
    openRename: (entry: Entry): void => ask({ action: "rename", entry }),
    openDelete(entry: Entry): void {
      deleting.value = entry;
    },
    submitName,
    confirmDelete,
    upload,
  };
}
