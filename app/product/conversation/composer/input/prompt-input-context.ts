import { type InjectionKey, inject, onScopeDispose, provide, readonly, ref, shallowReadonly, shallowRef } from "vue";
import type { ChosenMention } from "../autocomplete/mention-search.ts";
import { isAcceptedAttachmentType, isOnAcceptList, withMediaType } from "./media-types.ts";
import { dataUrlOf, type PromptFile } from "./prompt-files.ts";

export type PromptSubmission = { text: string; files: PromptFile[] };

export type PromptInputError = {
  code: "unsupported" | "accept" | "max_file_size" | "max_files" | "submit_error";
  message: string;
};

/** Without a limit there is none. */
export type PromptInputOptions = {
  initialInput?: string | undefined;
  maxFiles?: number | undefined;
  /** In bytes. */
  maxFileSize?: number | undefined;
  /** As a file chooser takes it. */
  accept?: string | undefined;
  filesDisabled?: boolean | undefined;
  /** The files come as data URLs. An answer of exactly false declines the submission, which then stays in the box. */
  onSubmit?: ((submission: PromptSubmission) => unknown) | undefined;
  onError?: ((error: PromptInputError) => void) | undefined;
};

export type PromptInputContext = ReturnType<typeof createPromptInputContext>;
export const promptInputKey: InjectionKey<PromptInputContext> = Symbol("tarn.prompt-input");

/** The prompt of the composer around the calling component. */
export function usePromptInputContext(): PromptInputContext {
  const context = inject(promptInputKey, null);
  if (!context) throw new Error("There is no prompt input around this component.");
  return context;
}

/** Gives everything below the calling component one prompt to write. */
export function providePromptInput(context: PromptInputContext): PromptInputContext {
  provide(promptInputKey, context);
  return context;
}

/** What the person is writing in one composer. It lives as long as the scope that made it. */
export function createPromptInputContext({
  initialInput = "",
  maxFiles = 0,
  maxFileSize = 0,
  accept = "",
  filesDisabled = false,
  onSubmit,
  onError = () => {},
}: PromptInputOptions = {}) {
  const textInput = ref(initialInput);
  let prefilled = "";
  const mention = shallowRef<ChosenMention | null>(null);
  const files = shallowRef<readonly PromptFile[]>([]);
  const fileInputRef = shallowRef<HTMLInputElement | null>(null);
  const isLoading = ref(false);
  const inFlightSubmitText = ref<string | null>(null);
  const keyboardEnabled = ref(false);
  let insertTextHandler: ((text: string) => void) | null = null;

  function removeFiles(ids: readonly string[]): void {
    const isRemoved = ({ id }: PromptFile) => ids.includes(id);
    for (const file of files.value.filter(isRemoved)) release(file);
    files.value = files.value.filter((file) => !isRemoved(file));
  }
  const clearFiles = () => removeFiles(files.value.map(({ id }) => id));
  onScopeDispose(clearFiles);

  function addFiles(offered: Iterable<File>): PromptFile[] {
    const given = Array.from(offered, withMediaType);
    if (given.length === 0) return [];
    if (filesDisabled) return refuse("unsupported", "Attachments are not supported here.");
    const isAccepted = (file: File) => isOnAcceptList(file, accept) && isAcceptedAttachmentType(file.type);
    const {
      unusable = [],
      tooLarge = [],
      fitting = [],
    } = Object.groupBy(given, (file) => {
      if (!isAccepted(file)) return "unusable";
      return maxFileSize && file.size > maxFileSize ? "tooLarge" : "fitting";
    });
    if (unusable.length === given.length) return refuse("accept", "No files match the accepted types.");
    if (tooLarge.length === given.length) return refuse("max_file_size", "All files exceed the maximum size.");
    const room = maxFiles ? Math.max(0, maxFiles - files.value.length) : fitting.length;
    const problems: PromptInputError[] = [];
    if (unusable.length > 0)
      problems.push({ code: "accept", message: `Not added because of their type: ${named(unusable)}.` });
    if (tooLarge.length > 0)
      problems.push({ code: "max_file_size", message: `Not added because of their size: ${named(tooLarge)}.` });
    if (fitting.length > room) problems.push({ code: "max_files", message: "Too many files. Some were not added." });
    if (problems.length > 0) refuse(problems[0]!.code, problems.map(({ message }) => message).join(" "));

    const added = fitting.slice(0, room).map(
      (file): PromptFile => ({
        id: crypto.randomUUID(),
        type: "file",
        url: URL.createObjectURL(file),
        mediaType: file.type,
        filename: file.name,
        file,
      }),
    );
    files.value = [...files.value, ...added];
    return added;
  }

  function refuse(code: PromptInputError["code"], message: string): never[] {
    onError({ code, message });
    return [];
  }

  async function submitForm(): Promise<void> {
    if (!onSubmit || isLoading.value) return;
    isLoading.value = true;
    const text = textInput.value;
    const submitted = files.value;
    const putBack = () => {
      if (textInput.value === "") textInput.value = text;
    };
    try {
      const sent = await Promise.all(submitted.map(selfContained));
      inFlightSubmitText.value = text || null;
      const answer = await onSubmit({ text, files: sent });
      inFlightSubmitText.value = null;
      if (answer === false) return putBack();
      // What was typed or attached in the meantime is the next prompt, also when it was typed right behind this one.
      if (textInput.value.startsWith(text)) textInput.value = textInput.value.slice(text.length);
      removeFiles(submitted.map(({ id }) => id));
    } catch (error) {
      inFlightSubmitText.value = null;
      putBack();
      const message = error instanceof Error ? error.message : String(error ?? "");
      onError({ code: "submit_error", message: message || "An unknown error occurred during submission." });
      console.error("Submission failed:", error);
    } finally {
      isLoading.value = false;
    }
  }

  return {
    textInput: readonly(textInput),
    /** Whom the text asks in place of a run, as long as it begins with their name. */
    mention,
    files: shallowReadonly(files),
    /** The hidden file chooser. */
    fileInputRef,
    filesEnabled: !filesDisabled,
    /** A submission is being prepared or sent. */
    isLoading: readonly(isLoading),
    /** The text that is being sent, by which drafts tell the composer's own clearing from the person's. */
    inFlightSubmitText: readonly(inFlightSubmitText),
    /** A phone's on-screen keyboard is wanted. */
    keyboardEnabled: readonly(keyboardEnabled),

    setTextInput(text: string): void {
      textInput.value = text;
    },
    /** Writes what the person may go on from. It is nothing of theirs until they change it. */
    prefill(text: string): void {
      prefilled = text;
      textInput.value = text;
    },
    isPrefilled: (): boolean => prefilled !== "" && textInput.value === prefilled,
    clearInput(): void {
      textInput.value = "";
    },
    /** Writes at the caret, or at the end while no editor is there. */
    insertText(text: string): void {
      if (insertTextHandler) insertTextHandler(text);
      else textInput.value += text;
    },
    setInsertTextHandler(handler: ((text: string) => void) | null): void {
      insertTextHandler = handler;
    },

    submitForm,

    setKeyboardEnabled(enabled: boolean): void {
      keyboardEnabled.value = enabled;
    },

    /** Attaches what the limits let through; answers what was attached. */
    addFiles,
    /** Puts a file back that was removed; answers whether it could. */
    restoreFile(record: PromptFile, index = files.value.length): boolean {
      const isFull = maxFiles > 0 && files.value.length >= maxFiles;
      if (filesDisabled || isFull || files.value.some(({ id }) => id === record.id)) return false;
      // Its object URL was released with its removal.
      const isReleased = record.file && record.url.startsWith("blob:");
      const restored = isReleased ? { ...record, url: URL.createObjectURL(record.file!) } : record;
      files.value = files.value.toSpliced(Math.max(0, index), 0, restored);
      return true;
    },
    /** Puts another file behind an attachment. */
    replaceFile(id: string, file: File): void {
      const replaced = files.value.find((record) => record.id === id);
      if (!replaced) return;
      if (maxFileSize && file.size > maxFileSize) {
        refuse("max_file_size", "File exceeds the maximum size.");
        return;
      }
      const next = { ...replaced, url: URL.createObjectURL(file), mediaType: file.type, filename: file.name, file };
      release(replaced);
      files.value = files.value.map((record) => (record === replaced ? next : record));
    },
    removeFile: (id: string) => removeFiles([id]),
    clearFiles,
    /** Replaces all files, without regard to the limits: these were sent once. */
    setFiles(records: readonly PromptFile[]): void {
      clearFiles();
      files.value = records;
    },
    openFileDialog(): void {
      if (!filesDisabled) fileInputRef.value?.click();
    },
  };
}

const MAX_NAMED = 5;

function named(files: readonly File[]): string {
  const names = files.slice(0, MAX_NAMED).map(({ name }) => name);
  const more = files.length - names.length;
  return `${names.join(", ")}${more > 0 ? ` and ${more} more` : ""}`;
}

function release({ url }: PromptFile): void {
  if (url.startsWith("blob:")) URL.revokeObjectURL(url);
}

/** The file as it can leave the window: its content is in its URL. */
async function selfContained(record: PromptFile): Promise<PromptFile> {
  if (!record.url.startsWith("blob:")) return record;
  try {
    return { ...record, url: await dataUrlOf(record.file!) };
  } catch (cause) {
    throw new Error(`Could not read attachment: ${record.filename || "attachment"}`, { cause });
  }
}
