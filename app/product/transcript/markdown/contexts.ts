import type { LinkReferenceNode } from "@markmend/ast";
import type { InjectionKey, Ref } from "vue";

/** Opens the files that a text names in the thread's Files pane. */
export type WorkspaceFileContext = {
  enabled: Readonly<Ref<boolean>>;
  /** The person's own folder, when the thread works in it: its agents name files by their full path. */
  folder: Readonly<Ref<string | null>>;
  /** A path within the workspace, with the line that may follow the path. */
  openFile(text: string): void;
};
export const workspaceFileContextKey: InjectionKey<WorkspaceFileContext> = Symbol("tarn.workspace-file-context");

export type AttachmentLink = {
  attachment: { filename: string; mediaType: string };
  label: string;
  previewable: boolean;
};

/** The files of a prompt, to which its text refers by their ids. */
export type AttachmentContext = {
  resolve(attachmentId: string): AttachmentLink | null;
  open(attachment: AttachmentLink["attachment"]): void;
};
export const attachmentContextKey: InjectionKey<AttachmentContext> = Symbol("tarn.attachment-context");

/** Where the window finds an image, by the source that a text names. */
export const imageAddressKey: InjectionKey<(source: string) => string> = Symbol("tarn.image-address");

/** Somebody whom a text can mention. */
export type MentionProfile = {
  handle: string;
  /** Absent for an agent, who has no threads of its own to view. */
  userId?: string | undefined;
  name: string;
  avatarUrl?: string | undefined;
  email?: string | undefined;
  role?: string | undefined;
};
export const mentionContextKey: InjectionKey<Readonly<Ref<readonly MentionProfile[]>>> = Symbol("tarn.mention-context");

/** Where the references of a text lead, by their names. */
export type Definitions = ReadonlyMap<string, { url: string; title?: string | null | undefined }>;
export const definitionsKey: InjectionKey<Readonly<Ref<Definitions>>> = Symbol("tarn.markdown-definitions");
export const definitionName = ({ identifier }: Pick<LinkReferenceNode, "identifier">) => identifier.toLowerCase();

const ATTACHMENT_LINK = "attachment:";

/** The link by which a prompt's text refers to one of its files. */
export const attachmentLinkUrl = (id: string): string => ATTACHMENT_LINK + encodeURIComponent(id);

export function attachmentIdOf(url: string): string | null {
  if (!url.startsWith(ATTACHMENT_LINK)) return null;
  try {
    return decodeURIComponent(url.slice(ATTACHMENT_LINK.length));
  } catch {
    return null;
  }
}
