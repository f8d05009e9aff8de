import { type InjectionKey, inject } from "vue";
import type { LocalForumAttachmentMetadata } from "#ipc/forum.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { toast } from "#kit/toast.ts";
import { FORUM_ATTACHMENT_PATH } from "#lib/forum/media-rules.ts";
import { base64Of } from "../../base/base64.ts";
import { callOperation } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";

export type ForumAttachments = ReturnType<typeof createForumAttachmentsService>;
export const forumAttachmentsKey: InjectionKey<ForumAttachments> = Symbol("tarn.forum-attachments");
export const useForumAttachments = (): ForumAttachments | null => inject(forumAttachmentsKey, null);

/** The files of forum posts. */
export function createForumAttachmentsService(bridge: Pick<WindowBridge, "invoke">) {
  return {
    /** Stores a file, and gives the Markdown that shows it in a post. */
    async upload(projectId: string, file: File): Promise<{ markdown: string }> {
      const { markdown } = await callOperation(bridge, "forum.uploadAttachment", {
        projectId,
        filename: file.name,
        mediaType: file.type || "application/octet-stream",
        data: await base64Of(file),
      });
      return { markdown };
    },
    async metadata(address: string): Promise<LocalForumAttachmentMetadata | null> {
      const id = attachmentIdOf(address);
      return id === null ? null : callOperation(bridge, "forum.attachmentMetadata", { id });
    },
    origin: (): string => location.origin,
    /** Shows an attachment in a window of its own; false when the address is none of one. */
    open(address: string): boolean {
      const id = attachmentIdOf(address);
      if (!id) return false;
      callOperation(bridge, "forum.openAttachment", { id }).catch((error) =>
        toast.error(failureMessage(error, "Could not open the attachment.")),
      );
      return true;
    },
  };
}

/** The attachment that an address on the window's own origin shows. */
export function attachmentIdOf(address: string): string | null {
  const url = URL.parse(address, location.origin);
  if (url?.origin !== location.origin || !url.pathname.startsWith(FORUM_ATTACHMENT_PATH)) return null;
  return /^[0-9a-f-]{36}$/i.exec(url.pathname.slice(FORUM_ATTACHMENT_PATH.length))?.[0] ?? null;
}
